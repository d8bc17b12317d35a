"""`/p/NAME/PATH` means the same as `/PATH?profile=NAME`."""
import re
from urllib.parse import urlencode

PREFIX = re.compile(r"/p/([^/]+)(/.*)")


class ProfilePrefix:
    def __init__(self, app):
        self.app = app

    async def __call__(self, scope: dict, receive, send) -> None:
        if found := PREFIX.fullmatch(scope.get("path", "")):
            query = b"&".join(filter(None, [scope["query_string"], urlencode({"profile": found[1]}).encode()]))
            scope = {**scope, "path": found[2], "query_string": query}
        await self.app(scope, receive, send)
