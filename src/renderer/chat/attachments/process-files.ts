/*
 * Turns chosen, dropped or pasted files into attachments or error codes. processFiles takes them
 * one after another, and attach decides for each: folders first, then pictures, then text that can
 * be sent inline, and last a path to the file or to a staged copy. Helpers either return a code or
 * throw, and processFiles brings both into the same list of errors.
 */
import {
  type ChatAttachment,
  formatFolderReference,
  IMAGE_TARGET_BYTES,
  isImageMime,
  MAX_ATTACHMENTS_PER_MESSAGE,
  MAX_IMAGE_INPUT_BYTES,
  MAX_STAGED_BYTES,
  MAX_TEXT_BYTES,
} from '../../../shared/chat/attachment.ts';
import { FULL_DISK } from '../../../shared/full-disk.ts';
import { compressImageToFit } from './compress-image.ts';
import type { AttachmentError } from './errors.ts';
import { PastedText } from './pasted-text.ts';
import { decodeText, isTextFile } from './text-file.ts';

interface ProcessOptions {
  sessionId?: string | null;
  /** The engine runs on another machine, and can't read this one's paths. */
  remoteMode?: boolean;
}

/**
 * A string is a refusal and an object an attachment; processFiles tells them apart by typeof
 * alone.
 */
type Outcome = ChatAttachment | AttachmentError['code'];

/** Turns files into attachments, in their order. Never fails: each file that can't go is one of the errors. */
export async function processFiles(files: Iterable<File>, existingCount: number, options: ProcessOptions = {}) {
  const attachments: ChatAttachment[] = [];
  const errors: AttachmentError[] = [];
  // The files are copied before the first await, so a list that changes meanwhile doesn't matter.
  for (const [index, file] of [...files].entries()) {
    const filename = file.name || 'untitled';
    try {
      // With 8 attachments there and a limit of 10, the files at index 0 and 1 are tried, and the
      // one at index 2 is refused unread.
      const isTooMany = existingCount + index >= MAX_ATTACHMENTS_PER_MESSAGE;
      const outcome = isTooMany ? 'too-many' : await attach(file, filename, options);
      if (typeof outcome === 'string') errors.push({ code: outcome, filename });
      else attachments.push(outcome);
    } catch (error) {
      const detail = error instanceof Error ? error.message : String(error);
      errors.push({ code: failureCode(detail), filename, detail });
    }
  }
  return { attachments, errors };
}

/**
 * Works on the message of the error, so the words thrown by compressImageToFit and stage must stay
 * the same as here.
 */
function failureCode(detail: string): AttachmentError['code'] {
  if (detail === 'image-uncompressible' || detail === 'image-decode-failed') return 'image-uncompressible';
  if (detail === 'attachment-too-large') return 'copy-too-large';
  return FULL_DISK.test(detail) ? 'disk-full' : 'read-failed';
}

async function attach(file: File, name: string, { sessionId, remoteMode }: ProcessOptions): Promise<Outcome> {
  const id = `att-${crypto.randomUUID()}`;
  const native = await window.ostrelAPI.inspectAttachmentFile(file);
  if (native?.kind === 'unavailable') return 'read-failed';
  // Before any look at the type: a folder may be called "photos.png".
  if (native?.kind === 'directory') {
    if (remoteMode) return 'remote-mode-folder';
    // The folder is sent as a reference made from its path, so a path that yields none is refused.
    if (!formatFolderReference(native.path)) return 'unsupported-type';
    return { id, kind: 'folder-ref', name, mime: '', size: 0, path: native.path };
  }
  if (isImageMime(file.type)) return attachImage(id, file, name);

  const { size } = file;
  if (isTextFile(file.type, name)) {
    const fits = size <= MAX_TEXT_BYTES;
    // A pasted text has no other way to the engine, so it goes by path where it can.
    if (!fits && (remoteMode || !(file instanceof PastedText))) return 'text-too-large';
    // Text that is too long, empty or not decodable falls through to the path below, or to a
    // refusal in remote mode.
    const text = fits && decodeText(await bytesOf(file), remoteMode);
    if (text) return { id, kind: 'text-file', name, mime: file.type || 'text/plain', size, text };
  }
  if (remoteMode) return 'remote-mode-binary';
  // A file without a path of its own, such as a pasted text, is first written out as a copy.
  const path = native?.path || (await stage(file, name, sessionId ?? ''));
  return path
    ? { id, kind: 'path-ref', name, mime: file.type || 'application/octet-stream', size, path }
    : 'read-failed';
}

async function attachImage(id: string, file: File, name: string): Promise<Outcome> {
  if (file.size > MAX_IMAGE_INPUT_BYTES) return 'image-too-large';
  if (file.size === 0) return 'read-failed';
  // A picture that is small enough stays the same object, by which `compressed` tells below
  // whether to note the original size. Spreading false adds nothing.
  const sent = file.size > IMAGE_TARGET_BYTES ? await compressImageToFit(file, IMAGE_TARGET_BYTES) : file;
  const mime = sent.type || file.type;
  const dataUrl = `data:${mime};base64,${(await bytesOf(sent)).toBase64()}`;
  const compressed = sent !== file && { originalSize: file.size };
  return { id, kind: 'image', name: sent.name || name, mime, size: sent.size, dataUrl, ...compressed };
}

async function stage(file: File, name: string, sessionId: string): Promise<string> {
  // Checked before the whole file is read into memory and grows by a third as base64.
  if (file.size > MAX_STAGED_BYTES) throw new Error('attachment-too-large');
  return window.ostrelAPI.stageAttachment(sessionId, name, (await bytesOf(file)).toBase64());
}

const bytesOf = async (file: File) => new Uint8Array(await file.arrayBuffer());
