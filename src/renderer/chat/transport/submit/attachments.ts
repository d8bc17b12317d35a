import type { AttachReceipt } from '../../../../shared/dashboard/protocol.ts';
import type { DashboardSocket } from '../../../../shared/dashboard/socket.ts';
import type { ChatAttachment } from '../../rows/index.ts';
import { errorMessage } from '../session/errors.ts';

interface AttachmentSyncResult {
  /** False: this engine takes no attachments this way, and none has reached it. */
  handled: boolean;
  /** What stands for the attachments in the prompt, in their order. */
  refs: readonly string[];
}

const FOLDER_REF = '@folder:';

/** The prompt's text, or null when an attachment can't travel over the dashboard. */
export function dashboardPromptTextForAttachments(text: string, attachments: readonly ChatAttachment[]): string | null {
  if (attachments.length === 0) return text;
  if (!attachments.every(canTravel)) return null;
  return text.trim() === '' ? '' : text;
}

function canTravel(attachment: ChatAttachment): boolean {
  if (attachment.kind === 'image') return base64Payload(attachment.dataUrl) !== '';
  return Boolean(attachment.kind === 'text-file' ? attachment.text : attachment.path.trim());
}

/** Hands the attachments to the session, for its next prompt. Images go first. `next` may throw before each of them. */
export async function syncDashboardAttachmentsForSubmit(
  client: DashboardSocket,
  sessionId: string,
  attachments: readonly ChatAttachment[],
  next: () => void,
): Promise<AttachmentSyncResult> {
  const refs: string[] = [];
  let attached = 0;
  const images = attachments.filter((it) => it.kind === 'image');
  const others = attachments.filter((it) => it.kind !== 'image');
  try {
    for (const [index, image] of images.entries()) {
      next();
      const content_base64 = base64Payload(image.dataUrl);
      const filename = safeFileName(image.name, `image-${index + 1}`);
      const reply = await client.request('image.attach_bytes', { session_id: sessionId, content_base64, filename });
      assertAttached(reply, image);
      attached++;
    }
    for (const [index, other] of others.entries()) {
      next();
      if (other.kind === 'folder-ref') {
        refs.push(`${FOLDER_REF}${quoted(other.path)}`);
        continue;
      }
      const source = other.kind === 'text-file' ? { data_url: textDataUrl(other.text) } : { path: other.path };
      const name = safeFileName(other.name, `file-${index + 1}`);
      const reply = await client.request('file.attach', { session_id: sessionId, name, ...source });
      refs.push(assertAttached(reply, other, true));
      attached++;
    }
  } catch (error) {
    if (attached === 0 && dashboardAttachmentUnsupportedError(error)) return { handled: false, refs: [] };
    throw error;
  }
  return { handled: true, refs };
}

function assertAttached(reply: AttachReceipt, { name }: ChatAttachment, needsRef = false): string {
  const ref = reply.ref_text ?? '';
  if (reply.attached !== true || (needsRef && ref === '')) throw new Error(reply.message || `Could not attach ${name}`);
  return ref;
}

function dashboardAttachmentUnsupportedError(error: unknown): boolean {
  return /unknown method|unsupported|\bmethod\b(?:\s+\S+)?\s+not found/i.test(errorMessage(error));
}

/** Files are named before the text that speaks of them, folders after it. */
export function dashboardPromptTextWithAttachmentRefs(text: string, refs: readonly string[]): string {
  const folders = refs.filter((ref) => ref.startsWith(FOLDER_REF));
  const files = refs.filter((ref) => !ref.startsWith(FOLDER_REF));
  return [files.join('\n').trim(), text.trim(), folders.join('\n')].filter(Boolean).join('\n\n');
}

const base64Payload = (dataUrl: string): string => /^data:[^,]*;base64,(.+)$/s.exec(dataUrl)?.[1] ?? '';

function textDataUrl(text: string): string {
  const bytes = new TextEncoder().encode(text);
  return `data:text/plain;charset=utf-8;base64,${bytes.toBase64()}`;
}

/** A name without folders, which the engine may use for a file of its own. */
function safeFileName(name: string, fallback: string): string {
  const plain = (name.split(/[\\/]/).at(-1) ?? '').replace(/[\p{Cc}<>:"|?*]/gu, '_').replace(/^\.+/, '');
  return plain.trim() || fallback;
}

/** A path that holds a quote or a line break can't be quoted, and so can't be meant. */
function quoted(path: string): string {
  if (!/[\s"'`]/.test(path)) return path;
  const quote = ['"', "'", '`'].find((it) => !path.includes(it));
  if (!quote || /[\r\n]/.test(path)) throw new Error(`Could not attach ${path}`);
  return `${quote}${path}${quote}`;
}
