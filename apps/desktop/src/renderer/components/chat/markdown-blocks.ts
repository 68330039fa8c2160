/** Splits a growing Markdown text at blank lines and around fenced code. Only the last block can still change. */
export function splitIntoBlocks(text: string): string[] {
  const blocks: string[] = [];
  let lines: string[] = [];
  let isInCode = false;
  const close = () => {
    const block = lines.join('\n').trim();
    if (block) blocks.push(block);
    lines = [];
  };
  for (const line of text.split('\n')) {
    const isFence = line.startsWith('```');
    if (!isInCode && (isFence || line === '')) close();
    lines.push(line);
    if (isInCode && isFence) close();
    if (isFence) isInCode = !isInCode;
  }
  close();
  return blocks;
}
