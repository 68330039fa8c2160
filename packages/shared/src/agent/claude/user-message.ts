import type { SDKUserMessage } from '@anthropic-ai/claude-agent-sdk';
import type { SentAttachment } from '../backend/types.ts';

type Block = Exclude<SDKUserMessage['message']['content'], string>[number];

/** The message with what the model has to know in front of it. */
export function buildSDKUserMessage(
  context: string[],
  text: string,
  attachments: SentAttachment[] = [],
): SDKUserMessage {
  // The runtime would take it for a command, and the model would not get it.
  const ownText = text.startsWith('/') ? ` ${text}` : text;
  return toMessage([
    ...context.map(toTextBlock),
    ...attachments.flatMap(toBlocks),
    ...(text.trim() ? [toTextBlock(ownText)] : []),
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
  if (storedPath) {
    const lines = [`[Attached file: ${name}]`, `[Stored at: ${storedPath}]`];
    if (markdownPath) lines.push(`[Markdown version: ${markdownPath}]`);
    blocks.push(toTextBlock(lines.join('\n')));
  }
  if (!data) return blocks;
  if (type === 'image' && isReadableImage(mimeType)) {
    blocks.push({ type: 'image', source: { type: 'base64', media_type: findEncoding(data) ?? mimeType, data } });
  }
  if (type === 'pdf') {
    blocks.push({ type: 'document', source: { type: 'base64', media_type: 'application/pdf', data } });
  }
  return blocks;
}

/** Any other kind the model gets as a path only. */
function isReadableImage(mimeType: string): mimeType is 'image/jpeg' | 'image/png' | 'image/gif' | 'image/webp' {
  return ['image/jpeg', 'image/png', 'image/gif', 'image/webp'].includes(mimeType);
}

/** A resized image keeps the type that it was attached with, and the API refuses one whose content is of another. */
function findEncoding(base64: string): 'image/png' | 'image/jpeg' | undefined {
  if (base64.startsWith('iVBORw0KGg')) return 'image/png';
  return base64.startsWith('/9j/') ? 'image/jpeg' : undefined;
}

function toTextBlock(text: string): Block {
  return { type: 'text', text };
}
