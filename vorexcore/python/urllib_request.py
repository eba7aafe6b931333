"""urllib.request for Vorex games: Python's own API, sent through the engine."""
# The prelude gives this module `_fetch`.
from urllib.error import HTTPError, URLError, _Response

_REASONS = {
    200: "OK", 201: "Created", 202: "Accepted", 204: "No Content",
    301: "Moved Permanently", 302: "Found", 304: "Not Modified",
    400: "Bad Request", 401: "Unauthorized", 403: "Forbidden", 404: "Not Found", 405: "Method Not Allowed",
    409: "Conflict", 429: "Too Many Requests",
    500: "Internal Server Error", 502: "Bad Gateway", 503: "Service Unavailable", 504: "Gateway Timeout",
}


class Request:
    def __init__(self, url, data=None, headers={}, method=None):
        self.full_url, self.data, self.method, self.headers = url, data, method, {}
        for name, value in headers.items():
            self.add_header(name, value)

    def add_header(self, name, value):
        self.headers[name.capitalize()] = value

    def has_header(self, name):
        return name in self.headers

    def get_header(self, name, default=None):
        return self.headers.get(name, default)

    def header_items(self):
        return list(self.headers.items())

    def get_full_url(self):
        return self.full_url

    def get_method(self):
        return self.method.upper() if self.method else "GET" if self.data is None else "POST"


def _body_of(data):
    if data is None:
        return None
    if isinstance(data, str):
        raise TypeError("POST data should be bytes, an iterable of bytes, or a file object. It cannot be of type str.")
    if not isinstance(data, (bytes, bytearray, memoryview)):
        raise TypeError("data must be bytes, not %s" % type(data).__name__)
    try:
        return bytes(data).decode()
    except UnicodeDecodeError:
        raise ValueError("request bodies are text: the engine's client sends UTF-8, and this body is not") from None


def urlopen(url, data=None, timeout=None, **others):
    """Ask a web server. `url` is a text or a Request."""
    if timeout is not None:
        raise TypeError("urlopen(timeout=...) cannot be set: the engine allows each request 30 seconds")
    if others:
        raise TypeError("urlopen() takes url, data and timeout; %s is not supported" % ", ".join(others))
    request = url if isinstance(url, Request) else Request(url)
    if data is not None:
        request.data = data
    answer = _fetch(request.full_url, request.get_method(), _body_of(request.data), request.headers)
    status, text = answer["statuscode"], answer["message"]
    if status == 0:
        raise URLError(text)
    response = _Response(request.full_url, status, _REASONS.get(status, ""), text.encode())
    if status >= 400:
        raise HTTPError(response.url, status, response.reason, response.headers, response)
    return response
