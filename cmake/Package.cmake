# "cpack" in the build folder makes Debian packages of what "cmake --install" writes. The dialogs have one of their own,
# because they bring Qt along.
set(CPACK_GENERATOR DEB)
set(CPACK_PACKAGE_CONTACT "The authors of Mobelux")
set(CPACK_PACKAGE_DESCRIPTION_SUMMARY "A report engine that runs inside its host program")
set(CPACK_SET_DESTDIR ON) # so that the files that name their own place get the final one
set(CPACK_INSTALL_PREFIX /usr)
set(CPACK_STRIP_FILES ON)

set(CPACK_DEB_COMPONENT_INSTALL ON)
set(CPACK_DEBIAN_FILE_NAME DEB-DEFAULT)
set(CPACK_DEBIAN_PACKAGE_SECTION libs)
set(CPACK_DEBIAN_PACKAGE_SHLIBDEPS ON)
set(CPACK_DEBIAN_UNSPECIFIED_PACKAGE_NAME mobelux)
# These aren't named after the component, since a build without dialogs has none. .ci/packages/ lists what comes out.
# Without any font, pages have no texts. What the engine loads itself isn't found by looking at its files.
set(CPACK_DEBIAN_PACKAGE_DEPENDS "fonts-liberation, libssl3, libtiff6")
set(CPACK_DEBIAN_PACKAGE_RECOMMENDS
    "fonts-crosextra-carlito, fonts-dejavu-core, fonts-noto-core, fonts-noto-cjk, libcurl4 | libcurl3-gnutls")
set(CPACK_DEBIAN_PACKAGE_SUGGESTS "mobelux-dialogs, odbc-postgresql, odbc-mariadb")
set(CPACK_DEBIAN_DIALOGS_PACKAGE_NAME mobelux-dialogs)
set(CPACK_DEBIAN_DIALOGS_DESCRIPTION "The dialogs of the report engine Mobelux")
set(CPACK_DEBIAN_DIALOGS_PACKAGE_DEPENDS "mobelux (= ${PROJECT_VERSION})")
set(CPACK_DEBIAN_DIALOGS_PACKAGE_RECOMMENDS "")
set(CPACK_DEBIAN_DIALOGS_PACKAGE_SUGGESTS "")
include(CPack)
