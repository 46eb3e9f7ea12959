"""What the fake database servers in this folder share."""
import socket
import threading


def take(connection, size):
    content = b""
    while len(content) < size:
        if not (part := connection.recv(size - len(content))):
            raise EOFError
        content += part
    return content


def listen(serve):
    """Prints the port, and calls `serve` for each connection until it is closed."""
    def run(connection):
        try:
            serve(connection)
        except (EOFError, OSError):
            connection.close()

    listener = socket.create_server(("127.0.0.1", 0))
    print(listener.getsockname()[1], flush=True)
    while True:
        threading.Thread(target=run, args=(listener.accept()[0],), daemon=True).start()
