/*
 * Defines the cards that present gathered knowledge: meeting notes, a research brief, a comparison
 * of options, a translation and a contact. Each entry gives defineCard a face function that turns
 * the props into a header, buttons and a body built from the parts in the kit. The props entries
 * and mockData together cover the required fields of each card type, and the variants hold fuller
 * samples. ScoreTable and Passage do the work that would clutter a face, namely adding up scores
 * and laying out a text under its language.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { BookOpen, CircleUser, Languages, Scale, Users } from 'lucide-react';
import { text } from '../registry/define-entry.ts';
import { defineCard, type Texts } from './define-card.tsx';
import { Bullets, Caption, FaintBox, Headline, Lines, MetaRows, Remark, Section, SimpleTable, TINTS } from './kit.tsx';

/**
 * Each list of scores belongs to the options by position, so adding, removing or moving an option
 * means the same change in every criterion.
 */
interface Comparison {
  title: string;
  options: string[];
  /** The scores for each criterion, in the order of the options. The highest score is 10. */
  criteria: Record<string, number[]>;
}

/**
 * The type joins three kinds of fields: plain texts, lists of texts, and action items that pair a
 * task with its owner.
 */
export const meetingCard = defineCard<
  Texts<'title' | 'date'> & Record<'attendees' | 'decisions', string[]> & { actionItems: Texts<'task' | 'owner'>[] }
>({
  id: 'meeting',
  name: 'Meeting Notes',
  description: 'Meeting summary with decisions and action items',
  // The attendees become one line of text, while the decisions and action items become lists. The
  // task is the React key of an item, so two items of one meeting need different tasks, though
  // they may share an owner. The box before a task is a plain span that does not react to clicks.
  face: ({ title, date, attendees, decisions, actionItems }) => ({
    icon: Users,
    title,
    tag: date,
    actions: { Copy: 'Copy', 'Share via Slack': 'Share', 'Create Tasks': 'Create tasks' },
    body: (
      <>
        <MetaRows rows={{ Attendees: attendees.join(', ') }} />
        <Section title="Key Decisions">
          <Bullets lines={decisions} />
        </Section>
        <Section title="Action Items">
          {actionItems.map(({ task, owner }) => (
            <p key={task} className="flex items-center gap-2">
              <span className="size-[14px] shrink-0 rounded-[4px] border border-foreground/20" />
              <span className="flex-1">{task}</span>
              <span className="shrink-0 text-muted-foreground">{owner}</span>
            </p>
          ))}
        </Section>
      </>
    ),
  }),
  props: {
    title: text('Sprint Planning', 'Meeting title', 'Sprint Planning'),
    date: text('Feb 10, 2026', 'Date', 'Feb 10'),
  },
  // These are the required fields that have no entry in props, because they are lists rather than
  // single texts. A new required field belongs in one of the two places.
  mockData: () => ({
    attendees: ['Mika'],
    decisions: ['Decision 1'],
    actionItems: [{ task: 'Task 1', owner: 'Mika' }],
  }),
  variants: [
    {
      name: 'Sprint Planning',
      description: 'Sprint planning notes',
      props: {
        title: 'Sprint 24 Planning',
        attendees: ['Mika', 'Ren', 'Noa', 'Ilse'],
        decisions: ['Action cards ship this sprint', 'The search rewrite waits', 'Fridays are for bugs'],
        actionItems: [
          { task: 'Finish the card', owner: 'Mika' },
          { task: 'Retry failed webhooks', owner: 'Ren' },
          { task: 'Write the release notes', owner: 'Noa' },
          { task: 'Try it with five customers', owner: 'Ilse' },
        ],
      },
    },
  ],
});

export const researchCard = defineCard<{
  topic: string;
  findings: string[];
  /**
   * A number of its own, not the length of the sources list. The sample states 12 sources and
   * lists three of them, so the list can be a selection.
   */
  sourceCount: number;
  /**
   * A percentage from 0 to 100, without the sign. The face adds the sign and uses the number both
   * as text and as the width of the bar.
   */
  confidence: number;
  sources: string[];
}>({
  id: 'research',
  name: 'Research Summary',
  description: 'Condensed research brief with confidence score and sources',
  // The header has a fixed title, and the topic appears as the tag. The confidence fills a track
  // of 80px, so 87 gives a bar of about 70px. The class "*:truncate" applies to the children of
  // the list, which cuts each long source on its own line.
  face: ({ topic, findings, sourceCount, confidence, sources }) => ({
    icon: BookOpen,
    title: 'Research Summary',
    tag: topic,
    actions: { Copy: 'Copy', 'Expand Sources': 'Expand', 'Save to Zorva': 'Save' },
    body: (
      <>
        <Section title="Key Findings">
          <Bullets lines={findings} />
        </Section>
        <div className="flex items-center gap-2 text-muted-foreground tabular-nums">
          Confidence
          <div className="h-[6px] w-[80px] overflow-hidden rounded-full bg-foreground/6">
            <div style={{ width: `${confidence}%` }} className="h-full bg-success" />
          </div>
          {confidence}% · {sourceCount} sources
        </div>
        <Section title="Sources">
          <Lines lines={sources} className="*:truncate" />
        </Section>
      </>
    ),
  }),
  props: { topic: text('Streaming Server Rendering', 'Topic', 'Topic') },
  mockData: () => ({ findings: ['Finding 1'], sourceCount: 1, confidence: 75, sources: ['example.com'] }),
  variants: [
    {
      name: 'Tech Research',
      description: 'Technology evaluation',
      props: {
        findings: [
          'The first content shows sooner on slow networks.',
          'One slow query no longer holds up the whole page.',
          'Proxies that buffer undo the gain.',
          'A late error cannot change the status code.',
        ],
        sourceCount: 12,
        confidence: 87,
        sources: [
          'docs.example.com/streaming',
          'blog.example.com/a-year-of-streaming',
          'bench.example.com/first-paint',
        ],
      },
    },
  ],
});

export const comparisonCard = defineCard<Comparison>({
  id: 'comparison',
  name: 'Comparison Matrix',
  description: 'Decision matrix comparing options across criteria',
  // The number of options in the tag is counted from the list, so it follows the columns of the
  // table. The whole object is spread into ScoreTable, which reads the options and the criteria
  // and leaves the title to the header.
  face: (comparison) => ({
    icon: Scale,
    title: comparison.title,
    tag: `${comparison.options.length} options`,
    actions: { Copy: 'Copy', 'Export CSV': 'Export', 'Save Decision': 'Save' },
    body: <ScoreTable {...comparison} />,
  }),
  props: { title: text('Database Comparison', 'Title', 'Comparison') },
  // The smallest useful comparison: two options and one criterion with a score for each, so the
  // totals are 8 and 7 and A is marked as the best.
  mockData: () => ({ options: ['A', 'B'], criteria: { Score: [8, 7] } }),
  variants: [
    {
      name: 'Database Comparison',
      description: 'Comparing databases',
      props: {
        title: 'Database Selection',
        options: ['Larchbase', 'Quillstore', 'Fernkeep'],
        criteria: {
          Performance: [9, 8, 7],
          Scalability: [8, 7, 9],
          'Developer Experience': [9, 7, 8],
          'Community Support': [9, 9, 8],
          Cost: [10, 10, 7],
        },
      },
    },
  ],
});

/**
 * The alternatives are optional, and a card without them shows the two passages alone.
 */
export const translationCard = defineCard<
  Texts<'sourceLang' | 'targetLang' | 'original' | 'translated'> & { alternatives?: string[] }
>({
  id: 'translation',
  name: 'Translation',
  description: 'Multi-language translation with original and translated text',
  // The default of an empty list lets the length be read when no alternatives are given. A missing
  // list and an empty one thus look the same: neither the caption nor the list is drawn.
  face: ({ sourceLang, targetLang, original, translated, alternatives = [] }) => ({
    icon: Languages,
    title: 'Translation',
    tag: `${sourceLang} → ${targetLang}`,
    actions: { 'Switch Languages': 'Switch', 'Send via Email': 'Send', 'Copy Translation': 'Copy' },
    body: (
      <>
        <Passage language={sourceLang}>{original}</Passage>
        <Passage language={targetLang}>{translated}</Passage>
        {alternatives.length > 0 && (
          <div>
            <Caption>Alternatives</Caption>
            <Lines lines={alternatives} />
          </div>
        )}
      </>
    ),
  }),
  props: {
    sourceLang: text('English', 'Source language', 'English'),
    targetLang: text('Spanish', 'Target language', 'Spanish'),
  },
  mockData: () => ({ original: 'Hello', translated: 'Hola' }),
  variants: [
    {
      name: 'Business Email',
      description: 'Email translation',
      props: {
        targetLang: 'Japanese',
        original: 'Thank you for your enquiry. We would be glad to demonstrate the product. Would next week suit you?',
        translated:
          'お問い合わせいただきありがとうございます。ぜひ製品のデモをご覧いただければと存じます。来週のご都合はいかがでしょうか。',
        alternatives: ['このたびはご連絡を賜り、誠にありがとうございます...'],
      },
    },
    {
      name: 'Spanish',
      description: 'Spanish translation',
      props: {
        original: 'The quarter ended better than planned. Revenue grew by 18%.',
        translated: 'El trimestre terminó mejor de lo previsto. Los ingresos crecieron un 18 %.',
      },
    },
  ],
});

export const contactCard = defineCard<
  Texts<'name' | 'role' | 'company' | 'email' | 'slackHandle' | 'timezone' | 'recentContext'>
>({
  id: 'contact',
  name: 'Contact / Person',
  description: 'Consolidated contact info across sources',
  // The avatar shows the first character of each part of the name, so "Mika Orrell" becomes "MO".
  // A doubled space gives an empty part, whose first character is undefined, and join turns that
  // into nothing. A name of many parts gives as many initials, as nothing limits them to two. The
  // role appears twice, as the tag and in the line under the name.
  face: ({ name, role, company, email, slackHandle, timezone, recentContext }) => ({
    icon: CircleUser,
    title: name,
    tag: role,
    actions: { Copy: 'Copy', 'Message on Slack': 'Slack', 'Send Email': 'Email' },
    body: (
      <>
        <div className="flex items-center gap-[12px]">
          <span
            className={cn(
              'grid size-[40px] shrink-0 place-items-center rounded-full text-[15px] font-medium',
              TINTS.accent,
            )}
          >
            {name
              .split(' ')
              .map(([initial]) => initial)
              .join('')}
          </span>
          <div>
            <Headline>{name}</Headline>
            <Caption className="text-[12px]">{`${role} at ${company}`}</Caption>
          </div>
        </div>
        <MetaRows rows={{ Email: email, Slack: slackHandle, Timezone: timezone }} />
        <Section title="Recent Context">
          <Remark>{recentContext}</Remark>
        </Section>
      </>
    ),
  }),
  props: { name: text('Mika Orrell', 'Name', 'Name'), role: text('Engineering Manager', 'Role', 'Role') },
  mockData: () => ({
    company: 'Company',
    email: 'name@example.com',
    slackHandle: '@user',
    timezone: 'UTC',
    recentContext: 'No context',
  }),
  variants: [
    {
      name: 'Colleague',
      description: 'Internal team member',
      props: {
        company: 'Wrenmoor Works',
        email: 'mika@wrenmoor.example.com',
        slackHandle: '@mika.orrell',
        timezone: 'PST (UTC-8)',
        recentContext: 'Leads the billing migration. Asked for the Q1 figures. Away next Friday.',
      },
    },
    {
      name: 'Client',
      description: 'External contact',
      props: {
        name: 'Noa Tesseri',
        role: 'VP of Engineering',
        company: 'Larkvale Freight',
        email: 'noa@larkvale.example.com',
        slackHandle: '@noa (shared channel)',
        timezone: 'EST (UTC-5)',
        recentContext: 'Renews in March. Wants single sign-on. Prefers mornings.',
      },
    },
  ],
});

/**
 * Draws one row per criterion and a last row with the sums. The scores are added as numbers before
 * the rows turn them into texts such as "9/10".
 */
function ScoreTable({ options, criteria }: Comparison) {
  // Adds up one column per option, and a missing score counts as 0. In the database sample, the
  // first option gets 9 + 8 + 9 + 9 + 10 = 45, and the others 41 and 39.
  const totals = options.map((_, at) => Object.values(criteria).reduce((sum, scores) => sum + (scores[at] ?? 0), 0));
  const best = Math.max(...totals);
  const rows = Object.entries(criteria).map(([name, scores]) => [name, ...scores.map((score) => `${score}/10`)]);
  // The label "Total" is bold because of its position, and a sum because it equals the best one.
  // Options that tie for the best sum are all bold. In the sample only 45 is.
  const totalRow = ['Total', ...totals].map((cell, at) =>
    at === 0 || cell === best ? <strong key={at}>{cell}</strong> : cell,
  );
  // The first header stands above the names of the criteria, which keeps each option above its own
  // scores and its total.
  return <SimpleTable headers={['Criteria', ...options]} rows={[...rows, totalRow]} />;
}

/**
 * The language is set in capitals by CSS, so the prop keeps its normal spelling, which the tag of
 * the card uses too.
 */
function Passage({ language, children }: { language: string; children: string }) {
  return (
    <div className="space-y-1">
      <Caption className="font-medium tracking-wider uppercase">{language}</Caption>
      <FaintBox>{children}</FaintBox>
    </div>
  );
}
