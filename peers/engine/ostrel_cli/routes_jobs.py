"""Scheduled jobs, for an application on another machine."""
from fastapi import APIRouter, Body

from cron import jobs, scheduler

from .config import profile as find_profile

router = APIRouter()


@router.get("/api/jobs")
def listed(profile: str = "", include_disabled: bool = False) -> dict:
    return {"jobs": jobs.listed(find_profile(profile), include_disabled)}


@router.post("/api/jobs")
def create(fields: dict = Body(), profile: str = "") -> dict:
    return {"job": jobs.create(find_profile(profile), fields)}


@router.patch("/api/jobs/{job_id}")
def edit(job_id: str, fields: dict = Body(), profile: str = "") -> dict:
    return {"job": jobs.edit(find_profile(profile), job_id, fields)}


@router.delete("/api/jobs/{job_id}")
def remove(job_id: str, profile: str = "") -> dict:
    jobs.remove(find_profile(profile), job_id)
    return {"ok": True}


@router.post("/api/jobs/{job_id}/pause")
def pause(job_id: str, profile: str = "") -> dict:
    return {"job": jobs.switch(find_profile(profile), job_id, False)}


@router.post("/api/jobs/{job_id}/resume")
def resume(job_id: str, profile: str = "") -> dict:
    return {"job": jobs.switch(find_profile(profile), job_id, True)}


@router.get("/api/cron/delivery-targets")
def delivery_targets(profile: str = "") -> dict:
    return {"targets": scheduler.targets(find_profile(profile))}
