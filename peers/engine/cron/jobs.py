"""`cron/jobs.json` of a profile."""
import secrets
from contextlib import contextmanager
from datetime import datetime

from ostrel_cli import json_file
from ostrel_cli.config import Profile

from .expression import next_after

ROUTE = ("provider", "model", "base_url")
FIELDS = ("name", "prompt", "schedule", "deliver", *ROUTE)


def now() -> datetime:
    return datetime.now().astimezone().replace(microsecond=0)


def listed(profile: Profile, with_disabled: bool) -> list[dict]:
    jobs = json_file.read(profile.home / "cron" / "jobs.json", {"jobs": []})["jobs"]
    return [job for job in jobs if with_disabled or job["enabled"]]


@contextmanager
def changing(profile: Profile):
    with json_file.changing(profile.home / "cron" / "jobs.json", {"jobs": []}) as content:
        yield content["jobs"]


def find(jobs: list[dict], job_id: str) -> dict:
    if found := next((job for job in jobs if job["id"] == job_id), None):
        return found
    raise ValueError(f"Job not found: {job_id}")


def plan(job: dict) -> None:
    coming = next_after(job["schedule"], now())
    job["next_run_at"] = coming.isoformat() if job["enabled"] else None


def create(profile: Profile, fields: dict) -> dict:
    if not (fields.get("prompt") or "").strip():
        raise ValueError("A job needs a prompt.")
    job = {"id": secrets.token_hex(6), "enabled": True, "state": "scheduled", "schedule": "", "deliver": "local",
           "repeat": {"times": None, "completed": 0}}
    _take(job, {**fields, "name": fields.get("name") or " ".join(fields["prompt"].split())[:50]})
    with changing(profile) as jobs:
        jobs.append(job)
    return job


def edit(profile: Profile, job_id: str, fields: dict) -> dict:
    with changing(profile) as jobs:
        job = find(jobs, job_id)
        _take(job, fields)
    return job


def _take(job: dict, fields: dict) -> None:
    if fields.get("provider"):  # a route is given whole: the old address isn't the new provider's
        job.update(dict.fromkeys(ROUTE))
    job.update({name: str(fields[name]) for name in FIELDS if fields.get(name)})
    if fields.get("schedule") or not job["schedule"]:
        plan(job)


def switch(profile: Profile, job_id: str, enabled: bool) -> dict:
    with changing(profile) as jobs:
        job = find(jobs, job_id)
        job.update(enabled=enabled, state="scheduled" if enabled else "paused")
        plan(job)
    return job


def remove(profile: Profile, job_id: str) -> None:
    with changing(profile) as jobs:
        jobs.remove(find(jobs, job_id))
