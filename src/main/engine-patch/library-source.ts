/**
 * Holds the Python text that gives the engine's server its library routes, the two lines that
 * frame it, and a check that a server has them. None of it runs here: PATCH_PROGRAM puts the text
 * in, and local.ts checks the file afterwards. The routes keep no state but models.json.
 * _ostrel_one_rows keys its entries by provider, model, route and API mode, the first of equal
 * ones standing for the rest. Added and changed entries pass through _ostrel_one_changes and
 * _ostrel_one_whole, which refuse with 400, before _ostrel_one_write replaces the file. An
 * unreadable file is listed as empty, but refuses changes with 409.
 */
export const MODEL_LIBRARY_COMPAT_START =
  '# --- OSTREL_ONE_MODEL_LIBRARY_COMPAT_V1 -------------------------------------';
/**
 * with_library looks for this line from the start line onwards and cuts out what lies between,
 * both included, so a block of another schema is replaced and not joined by a second one. That
 * holds while both strings stay the same from schema to schema; a start line with no end line
 * behind it counts as no block. Python reads both as comments, and neither string contains the
 * other. The block itself stands in an ordinary template, so a backslash written there would be
 * taken by TypeScript before Python sees it.
 */
export const MODEL_LIBRARY_COMPAT_END =
  '# --- /OSTREL_ONE_MODEL_LIBRARY_COMPAT_V1 ------------------------------------';

/**
 * The routes of `/api/model/library`, as they stand in the engine's server and with the names that it has there.
 * `models.json` may also be the library of an application on that host, so a write changes only the rows it is about.
 */
export const MODEL_LIBRARY_COMPAT_SOURCE = `

${MODEL_LIBRARY_COMPAT_START}
OSTREL_ONE_MODEL_LIBRARY_COMPAT_SCHEMA = 3
_ostrel_one_api_modes = ("chat_completions", "codex_responses", "anthropic_messages", "bedrock_converse", "codex_app_server")


def _ostrel_one_text(value):
    return "" if value is None else str(value).strip()


def _ostrel_one_api_mode(value, reject=False):
    mode = _ostrel_one_text(value)
    if not mode or mode in _ostrel_one_api_modes:
        return mode
    if reject:
        raise HTTPException(status_code=400, detail="invalid api_mode")
    return ""


def _ostrel_one_route_key(base_url):
    from urllib.parse import urlsplit

    text = _ostrel_one_text(base_url)
    try:
        url = urlsplit(text)
        host, port = url.hostname, url.port
    except ValueError:
        host = None
    if not host or not url.scheme:
        return text.rstrip("/")
    shown_port = "" if port in (None, 443 if url.scheme == "https" else 80) else ":%d" % port
    rest = ("?" + url.query if url.query else "") + ("#" + url.fragment if url.fragment else "")
    return url.scheme + "://" + host.rstrip(".") + shown_port + url.path.rstrip("/") + rest


def _ostrel_one_key(row):
    return (
        _ostrel_one_text(row.get("provider")).lower(),
        _ostrel_one_text(row.get("model")).lower(),
        _ostrel_one_route_key(row.get("baseUrl", row.get("base_url"))),
        _ostrel_one_text(row.get("apiMode", row.get("api_mode"))).lower(),
    )


def _ostrel_one_row(stored, position):
    if not isinstance(stored, dict):
        return None
    provider, model = _ostrel_one_text(stored.get("provider")), _ostrel_one_text(stored.get("model"))
    if not provider or not model:
        return None
    created = stored.get("createdAt")
    return {
        "id": _ostrel_one_text(stored.get("id")) or "remote:library:%s:%d:%s" % (provider, position, model),
        "name": _ostrel_one_text(stored.get("name")) or model.rsplit("/", 1)[-1] or model,
        "provider": provider,
        "model": model,
        "baseUrl": _ostrel_one_text(stored.get("baseUrl", stored.get("base_url"))),
        "apiMode": _ostrel_one_api_mode(stored.get("apiMode", stored.get("api_mode"))),
        "createdAt": created if type(created) in (int, float) and abs(created) < float("inf") else 0,
    }


def _ostrel_one_stored(to_change=False):
    try:
        stored = json.loads((get_ostrel_home() / "models.json").read_text(encoding="utf-8-sig").strip() or "[]")
    except FileNotFoundError:
        return []
    except (OSError, ValueError):
        stored = None
    if isinstance(stored, list):
        return stored
    if to_change:
        raise HTTPException(status_code=409, detail="models.json can't be read, and was left as it is")
    return []


def _ostrel_one_rows(stored):
    rows = {}
    for position, entry in enumerate(stored):
        row = _ostrel_one_row(entry, position)
        if row:
            rows.setdefault(_ostrel_one_key(row), (position, row))
    return rows


def _ostrel_one_write(stored):
    path = (get_ostrel_home() / "models.json").resolve()
    staged = path.with_name(path.name + ".tmp")
    staged.touch(0o600)
    staged.write_text(json.dumps(stored, indent=2), encoding="utf-8")
    if path.exists():
        staged.chmod(path.stat().st_mode)
    staged.replace(path)


def _ostrel_one_current():
    try:
        model = load_config().get("model")
    except Exception:
        return None
    if not isinstance(model, dict):
        return None
    route = {name: model.get(name) for name in ("provider", "base_url", "api_mode")}
    row = _ostrel_one_row(dict(route, model=model.get("default", model.get("name"))), 0)
    return row and dict(row, id="remote:active:%s:%s" % (row["provider"], row["model"]))


def _ostrel_one_changes(body):
    changes = {name: _ostrel_one_text(body[name]) for name in ("name", "provider", "model") if name in body}
    if "baseUrl" in body or "base_url" in body:
        changes["baseUrl"] = _ostrel_one_text(body.get("baseUrl", body.get("base_url")))
    if "apiMode" in body or "api_mode" in body:
        changes["apiMode"] = _ostrel_one_api_mode(body.get("apiMode", body.get("api_mode")), reject=True)
    return changes


def _ostrel_one_whole(entry, position):
    row = _ostrel_one_row(entry, position)
    if not row:
        raise HTTPException(status_code=400, detail="provider and model required")
    return row


# All four run on the server's one loop and never wait, so two changes don't overlap.
@app.get("/api/model/library")
async def _ostrel_one_list_models():
    current, rows = _ostrel_one_current(), _ostrel_one_rows(_ostrel_one_stored())
    if current:
        rows.pop(_ostrel_one_key(current), None)
    return {"models": ([current] if current else []) + [row for _, row in rows.values()]}


@app.post("/api/model/library")
async def _ostrel_one_add_model(body: Dict[str, Any]):
    own = {"id": "remote:library:" + secrets.token_hex(8), "createdAt": int(time.time() * 1000)}
    row = _ostrel_one_whole(dict(_ostrel_one_changes(body), **own), 0)
    stored = _ostrel_one_stored(to_change=True)
    same = _ostrel_one_rows(stored).get(_ostrel_one_key(row))
    if same:
        return same[1]
    _ostrel_one_write(stored + [row])
    return row


@app.patch("/api/model/library/{model_id:path}")
async def _ostrel_one_update_model(model_id: str, body: Dict[str, Any]):
    stored = _ostrel_one_stored(to_change=True)
    for position, row in _ostrel_one_rows(stored).values():
        if row["id"] != model_id:
            continue
        entry = dict(stored[position], id=model_id, **_ostrel_one_changes(body))
        for name, older in (("baseUrl", "base_url"), ("apiMode", "api_mode")):
            if name in entry:
                entry.pop(older, None)
        updated = _ostrel_one_whole(entry, position)
        stored[position] = dict(entry, name=updated["name"])
        _ostrel_one_write(stored)
        return {"ok": True, "model": updated}
    raise HTTPException(status_code=404, detail="model not found")


@app.delete("/api/model/library/{model_id:path}")
async def _ostrel_one_remove_model(model_id: str):
    stored = _ostrel_one_stored(to_change=True)
    rows = [_ostrel_one_row(entry, position) for position, entry in enumerate(stored)]
    # Its hidden twins go too, or one of them would take its place in the list.
    gone = {_ostrel_one_key(row) for row in rows if row and row["id"] == model_id}
    if not gone:
        raise HTTPException(status_code=404, detail="model not found")
    # An id that was made from a position is written down before the positions move.
    kept = [(entry, row) for entry, row in zip(stored, rows) if not row or _ostrel_one_key(row) not in gone]
    _ostrel_one_write([dict(entry, id=row["id"]) if row and not entry.get("id") else entry for entry, row in kept])
    return {"ok": True}
${MODEL_LIBRARY_COMPAT_END}`;

/**
 * Pieces of the block, letter for letter: an edit to one of those lines, the schema number
 * included, must be made here too, or local.ts throws after a patch that went well. They stand for
 * rules such as this: under https, host:443/v1/ and host/v1 give one route key, so two entries for
 * one model there are one row, yet with chat_completions in one and codex_responses in the other
 * they stay two. The check finds text only; it doesn't tell where in the server the block stands
 * or whether it loads.
 */
const MARKS_OF_THIS_SCHEMA = [
  'OSTREL_ONE_MODEL_LIBRARY_COMPAT_SCHEMA = 3',
  'def _ostrel_one_api_mode(value, reject=False)',
  '"codex_responses"',
  'detail="invalid api_mode"',
  'row.get("baseUrl", row.get("base_url"))',
  'row.get("apiMode", row.get("api_mode"))).lower()',
  '"apiMode": _ostrel_one_api_mode(',
  'body.get("apiMode", body.get("api_mode"))',
  'reject=True',
];

/** Whether a server's source holds the routes in the form that keeps API modes apart and refuses unknown ones. */
export const validateDashboardModelLibraryCompatSource = (text: string): boolean =>
  MARKS_OF_THIS_SCHEMA.every((mark) => text.includes(mark));
