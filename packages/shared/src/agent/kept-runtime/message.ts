/*
 * Combines context, text and attachments into one RuntimeMessage. The text is built only when
 * toText is called, because the caller decides there whether it names the images; image paths and
 * effort are computed at once. A file without a usable path is left out of both.
 */
import type { ThinkingLevel } from '@zorva-agent/core';
import { describeAttachment } from '../../prompts/index.ts';
import type { SentAttachment } from '../backend/types.ts';
import type { RuntimeMessage } from './types.ts';

/** The runtimes cannot open a PDF by themselves. */
const HOW_TO_READ_PDF =
  '[`pdftotext FILE -` prints its text. If this program is missing, tell the user to install Poppler (on Linux poppler-utils), so that you can read PDF files.]';

const THINKING_TO_EFFORT = { off: 'low', think: 'medium', max: 'high' } as const;

/**
 * Builds the message for the runtime. It contains the paths of attached files, which the model opens with its tools.
 */
export function buildMessage(
  context: string[],
  text: string,
  attachments: SentAttachment[],
  thinkingLevel: ThinkingLevel,
): RuntimeMessage {
  return {
    // With withImages false, images are missing here but still listed in imagePaths. Empty parts
    // are dropped, so no blank paragraphs remain.
    toText: ({ withImages }) =>
      [...context, ...attachments.filter((file) => withImages || !isImage(file)).map(describe), text]
        .filter(Boolean)
        .join('\n\n'),
    imagePaths: attachments.filter(isImage).flatMap((file) => pathOf(file) || []),
    effort: THINKING_TO_EFFORT[thinkingLevel],
  };
}

function describe(file: SentAttachment): string {
  const { name, mimeType, markdownPath } = file;
  const path = pathOf(file);
  if (!path) return '';
  if (mimeType === 'application/pdf') return `${describeAttachment('PDF', name, path)}\n${HOW_TO_READ_PDF}`;
  return describeAttachment(isImage(file) ? 'image' : 'file', name, path, markdownPath);
}

/**
 * Only an image falls back to file.path. Any other file without a storedPath gives undefined, and
 * describe() then returns an empty string.
 */
function pathOf(file: SentAttachment): string | undefined {
  return file.storedPath || (isImage(file) ? file.path : undefined);
}

function isImage({ mimeType }: SentAttachment): boolean {
  return mimeType.startsWith('image/');
}
