export type AttachmentType = 'image' | 'text' | 'pdf' | 'office' | 'unknown';

/** A file attached to a message that has not been sent. */
export interface FileAttachment {
  type: AttachmentType;
  /** The name alone when the content was pasted or dropped without a path. */
  path: string;
  name: string;
  mimeType: string;
  /** The whole content. A pasted text has only `text`. */
  base64?: string;
  /** Of a text file, where a long one may be cut. */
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
  /** The size before resizing; only of a resized image. */
  originalSize?: number;
  storedPath: string;
  thumbnailPath?: string;
  /** A PNG. */
  thumbnailBase64?: string;
  /** An Office document's text as Markdown. */
  markdownPath?: string;
  wasResized: boolean;
  /** What the model gets in place of an image that was too large. */
  resizedBase64?: string;
}
