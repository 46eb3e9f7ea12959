#pragma once

// A document that consists of a main file and further files beside it. All of them are written into a hidden folder
// first and moved into place by commit(), so an earlier document stays whole until the new one is complete.
// Members fail by throwing PluginError.
class DocumentFiles {
public:
    // Removes what a killed export of the same document left behind. Only one export can write a document at a time.
    explicit DocumentFiles(std::u16string_view mainPath);
    DocumentFiles(const DocumentFiles&) = delete;
    DocumentFiles& operator=(const DocumentFiles&) = delete;
    ~DocumentFiles();

    const std::string& getMainName() const { return m_mainName; } // like all names here, without the folder

    void append(const std::string& name, std::string_view content);
    void commit();
    std::vector<std::u16string> getOtherPaths() const; // where commit() puts the files beside the main one
    bool removeEarlier(const std::string& name) const; // beside the main file; false when there is no such file
    bool wasMainFileRemoved() const; // by somebody else, since this object was made

private:
    void lockStagingFolder();
    bool emptyStagingFolder() const; // false when it could not be read
    void checkReplaceable(const std::string& name) const;
    [[noreturn]] void fail(const std::string& name) const; // with the reason in errno

    std::string m_folder; // ends with a separator
    std::string m_mainName;
    std::string m_staging; // ends with a separator
    int m_lock = -1; // the open staging folder
    bool m_hadMainFile = false;
    std::vector<std::string> m_otherNames;
};
