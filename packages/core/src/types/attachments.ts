export type AttachmentType = 'image' | 'text' | 'pdf' | 'office' | 'unknown';

/** A file attached to a message that has not been sent. */
export interface FileAttachment {
  /** The name of the copy that is kept with a draft. */
  id?: string;
  type: AttachmentType;
  /** Only the file's name if the page does not know the path, for example for a pasted image. */
  path: string;
  name: string;
  mimeType: string;
  /** The whole content of the file. A pasted text has only `text`. */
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
  /**
   * The path of a copy that the agent can read. For an Office document, this is its text as Markdown (".md"). For a text
   * in another encoding, it is the text in UTF-8 (".txt").
   */
  markdownPath?: string;
  wasResized: boolean;
  /** A smaller copy of an image that is too large for the model. The model receives this copy. */
  resizedBase64?: string;
}
