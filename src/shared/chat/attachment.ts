interface Attachment {
  /** Unique per record. */
  id: string;
  name: string;
  mime: string;
  /** Bytes as they are sent; 0 for a folder. */
  size: number;
}

export interface ImageAttachment extends Attachment {
  kind: 'image';
  dataUrl: string;
  /** Size before compression, when the image was compressed. */
  originalSize?: number;
}

export interface TextAttachment extends Attachment {
  kind: 'text-file';
  text: string;
}

export interface PathAttachment extends Attachment {
  kind: 'path-ref' | 'folder-ref';
  /** Absolute path on this machine. */
  path: string;
}

/** What a user sends with a message, or an agent returns with an answer. */
export type ChatAttachment = ImageAttachment | TextAttachment | PathAttachment;
