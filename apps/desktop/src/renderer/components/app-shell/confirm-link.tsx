/*
 * Shows a confirm dialog for an action that a link requests, and returns the promise that the
 * dialog gives. The question's fields are passed on, while its facts become a list of names and
 * values under a fixed description.
 */
import { MarkedText } from '@zorva-agent/ui/ui/marked-text.tsx';
import { confirm } from '@/components/ui/confirm.tsx';
import type { LinkQuestion } from '@/context/navigation/deep-links.ts';

export function confirmLink({ facts, ...question }: LinkQuestion): Promise<boolean> {
  // Line ends become \n first, so that a Windows line end before an indent of one space does not
  // count as three characters and turn into a blank line. Five spaces become one, four line breaks
  // become two, and two spaces stay.
  return confirm({
    ...question,
    description: 'リンクがこの操作を求めています。心当たりがなければキャンセルしてください。',
    details: (
      <dl className="grid min-w-0 gap-3 text-sm">
        {facts.map(([name, value]) => (
          <div key={name} className="min-w-0">
            <dt className="mb-1 text-xs text-muted-foreground">{name}</dt>
            {/* Shortens long white space, because it could push the rest of a text out of view. */}
            <dd className="max-h-[30vh] overflow-y-auto rounded-md bg-foreground/5 px-2.5 py-1.5 wrap-anywhere whitespace-pre-wrap select-text">
              <MarkedText
                text={value
                  .replaceAll('\r\n', '\n')
                  .replace(/\s{3,}/g, (space) => (space.includes('\n') ? '\n\n' : ' '))}
              />
            </dd>
          </div>
        ))}
      </dl>
    ),
  });
}
