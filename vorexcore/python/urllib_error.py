"""urllib.error for Vorex games."""
from _io import BytesIO as _BytesIO


class _Response(_BytesIO):
    """The engine's client doesn't tell an answer's headers."""

    def __init__(self, url, status, reason, body):
        super().__init__(body)
        self.url, self.status, self.code, self.reason, self.headers = url, status, status, reason, {}

    def getcode(self):
        return self.status

    def geturl(self):
        return self.url

    def getheader(self, name, default=None):
        return default

    def getheaders(self):
        return []


class URLError(OSError):
    """No answer came."""

    def __init__(self, reason):
        super().__init__(reason)
        self.reason = reason

    def __str__(self):
        return f"<urlopen error {self.reason}>"


class HTTPError(URLError):
    """The answer was a 4xx or a 5xx. It can be read like any other."""

    def __init__(self, url, code, msg, hdrs=None, fp=None):
        super().__init__(msg)
        self.msg = msg
        self._response = _Response(url, code, msg, fp.read() if fp else b"")

    def __getattr__(self, name):
        if name.startswith("_"):
            raise AttributeError(name)
        return getattr(self._response, name)

    def __enter__(self):
        return self

    def __exit__(self, kind, error, traceback):
        self.close()

    def __str__(self):
        return f"HTTP Error {self.code}: {self.msg}"
