import type { SDKUserMessage } from '@anthropic-ai/claude-agent-sdk';
import { describeAttachment } from '../../prompts/index.ts';
import type { SentAttachment } from '../backend/types.ts';

type Block = Exclude<SDKUserMessage['message']['content'], string>[number];

/** Matches the name of a file after an "@", as the runtime finds it. */
const FILE_MENTION = /(?:^|[\s。、？！])@\S/;

const NOTHING_ATTACHED = '<system-reminder>The files that are named after an "@" are not attached.</system-reminder>';

/**
 * Builds the message for the model. The context comes before the user's text.
 *
 * The runtime reads every file that the last block names after an "@", without a permission check. The text can be a
 * stranger's, such as a mail with `@~/.ssh/id_rsa`. So another block follows a text with such a name.
 */
export function buildSDKUserMessage(
  context: string[],
  text: string,
  attachments: SentAttachment[] = [],
): SDKUserMessage {
  // The space keeps the runtime from treating the text as a command, which the model would not receive.
  const ownText = text.startsWith('/') ? ` ${text}` : text;
  return toMessage([
    ...context.map(toTextBlock),
    ...attachments.flatMap(toBlocks),
    ...(text.trim() ? [toTextBlock(ownText)] : []),
    ...(FILE_MENTION.test(text) ? [toTextBlock(NOTHING_ATTACHED)] : []),
  ]);
}

export function buildCommand(text: string): SDKUserMessage {
  return toMessage([toTextBlock(text.trim())]);
}

function toMessage(content: Block[]): SDKUserMessage {
  return { type: 'user', message: { role: 'user', content }, parent_tool_use_id: null };
}

function toBlocks(attachment: SentAttachment): Block[] {
  const { name, type, mimeType, base64: data, storedPath, markdownPath } = attachment;
  const blocks: Block[] = [];
  if (storedPath) blocks.push(toTextBlock(describeAttachment('file', name, storedPath, markdownPath)));
  if (!data) return blocks;
  if (type === 'image' && isReadableImage(mimeType)) {
    blocks.push({ type: 'image', source: { type: 'base64', media_type: findEncoding(data) ?? mimeType, data } });
  }
  if (type === 'pdf') {
    blocks.push({ type: 'document', source: { type: 'base64', media_type: 'application/pdf', data } });
  }
  return blocks;
}

/** Checks for an image type that the model accepts. Images of other types are sent only as a path. */
function isReadableImage(mimeType: string): mimeType is 'image/jpeg' | 'image/png' | 'image/gif' | 'image/webp' {
  return ['image/jpeg', 'image/png', 'image/gif', 'image/webp'].includes(mimeType);
}

/**
 * Detects the image type from the content, because `mimeType` is the type of the original image. A resized copy can
 * have another type, and the API refuses an image with a wrong type.
 */
function findEncoding(base64: string): 'image/png' | 'image/jpeg' | undefined {
  if (base64.startsWith('iVBORw0KGg')) return 'image/png';
  return base64.startsWith('/9j/') ? 'image/jpeg' : undefined;
}

function toTextBlock(text: string): Block {
  return { type: 'text', text };
}
