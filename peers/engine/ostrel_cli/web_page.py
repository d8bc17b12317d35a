"""The page that the dashboard shows in a browser."""
import os
from pathlib import Path

from fastapi import FastAPI, HTTPException, Request
from fastapi.responses import FileResponse

OWN = Path(__file__).parent / "web_dist"


def mount_spa(app: FastAPI) -> None:
    """Serves the page for every address that isn't a request to the engine."""
    folder = Path(os.environ.get("OSTREL_WEB_DIST") or OWN).resolve()

    @app.api_route("/{path:path}", methods=["GET", "POST", "PUT", "PATCH", "DELETE"])  # or a missing route says 405
    def page(path: str, request: Request) -> FileResponse:
        if request.method != "GET" or path.split("/")[0] in ("api", "v1", "p"):
            raise HTTPException(404)
        file = (folder / path).resolve()
        return FileResponse(file if file.is_file() and file.is_relative_to(folder) else folder / "index.html")
