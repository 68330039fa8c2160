export type AttachmentType = 'image' | 'text' | 'pdf' | 'office' | 'unknown';

/** A file attached to a message that has not been sent. */
export interface FileAttachment {
  type: AttachmentType;
  /** Only the name if the content was pasted or dropped without a path. */
  path: string;
  name: string;
  mimeType: string;
  /** The whole content. A pasted text has only `text`. */
  base64?: string;
  /** The content of a text file. A long text may be cut off. */
  text?: string;
  size: number;
  /** A PNG. */
  thumbnailBase64?: string;
}

/** The copy of an attachment in the session's folder. */
export interface StoredAttachment {
  id: string;
  type: AttachmentType;
  name: string;
  mimeType: string;
  size: number;
  /** The size before resizing. Only set for a resized image. */
  originalSize?: number;
  storedPath: string;
  thumbnailPath?: string;
  /** A PNG. */
  thumbnailBase64?: string;
  /** An Office document's text as Markdown. */
  markdownPath?: string;
  wasResized: boolean;
  /** The model receives this instead of an image that was too large. */
  resizedBase64?: string;
}
