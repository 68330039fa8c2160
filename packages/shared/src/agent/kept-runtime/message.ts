import type { ThinkingLevel } from '@zorva-agent/core';
import { describeAttachment } from '../../prompts/index.ts';
import type { SentAttachment } from '../backend/types.ts';
import type { RuntimeMessage } from './types.ts';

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
  const kind = isImage(file) ? 'image' : mimeType === 'application/pdf' ? 'PDF' : 'file';
  return describeAttachment(kind, name, path, markdownPath);
}

function pathOf(file: SentAttachment): string | undefined {
  return file.storedPath || (isImage(file) ? file.path : undefined);
}

function isImage({ mimeType }: SentAttachment): boolean {
  return mimeType.startsWith('image/');
}
