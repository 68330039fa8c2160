import type { ContentBadge } from '@zorva-agent/core';

export function isEditRequestBadge({ type, rawText }: ContentBadge): boolean {
  return type === 'context' && Boolean(rawText?.includes('<edit_request>'));
}

/**
 * Removes the `<edit_request>` blocks, which the application has added to the message for the agent. Adjusts the
 * positions of the other badges.
 */
export function hideEditRequests(
  content: string,
  badges: ContentBadge[],
): { text: string; inline: ContentBadge[]; editRequests: ContentBadge[] } {
  const editRequests = badges.filter(isEditRequestBadge);
  if (editRequests.length === 0) return { text: content, inline: badges, editRequests };

  const rest = editRequests
    .toSorted((a, b) => b.start - a.start)
    .reduce((text, { start, end }) => text.slice(0, start) + text.slice(end), content);
  const trimmed = rest.length - rest.trimStart().length;
  const inline = badges
    .filter((badge) => !isEditRequestBadge(badge))
    .map((badge) => {
      const shift = editRequests.reduce(
        (sum, { start, end }) => (end <= badge.start ? sum + end - start : sum),
        trimmed,
      );
      return { ...badge, start: badge.start - shift, end: badge.end - shift };
    });
  return { text: rest.trim(), inline, editRequests };
}

/** Splits a text into plain strings and the badges between them. Blank strings are left out. */
export function splitAtBadges(text: string, badges: ContentBadge[]): (string | ContentBadge)[] {
  const parts: (string | ContentBadge)[] = [];
  let position = 0;
  for (const badge of badges.toSorted((a, b) => a.start - b.start)) {
    parts.push(text.slice(position, Math.max(position, badge.start)), badge);
    position = badge.end;
  }
  return [...parts, text.slice(position)].filter((part) => typeof part !== 'string' || part.trim());
}

/**
 * Returns the file's path. For a file in a workspace or a session, the path starts after the folder of that workspace
 * or session, as in "plans/cart.md".
 */
export function badgeDisplayPath({ filePath, label }: ContentBadge): string {
  return (filePath || label)
    .replaceAll('\\', '/')
    .replace(/^.*\.zorva-agent\/workspaces\/[^/]+\/(sessions\/[^/]+\/)?/, '');
}
