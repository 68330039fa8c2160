/*
 * Defines five sample cards for technical work: an HTTP request, a database query, a deployment,
 * an alert and a timeline. Each `face` maps its data to card parts, and lookup tables at the top
 * turn a method, severity or event type into a colour. The types of those fields are taken from
 * the keys of the tables, so table and data cannot drift apart unnoticed by the type checker.
 * Results, statuses and times are sample values handed in; no request, query or deployment is run
 * here.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { countOf } from '@zorva-agent/ui/lib/format.ts';
import { Bell, Database, GitCommitHorizontal, Globe, Rocket } from 'lucide-react';
import { select, text } from '../registry/define-entry.ts';
import { asJson } from '../samples/json.ts';
import { defineCard, type Texts } from './define-card.tsx';
import {
  type BadgeColor,
  BRAND,
  Caption,
  CodeBox,
  Headline,
  MetaRows,
  Remark,
  SimpleTable,
  StatusBadge,
  TINTS,
} from './kit.tsx';

/**
 * The keys are also the type of `method` in the request card. A new method needs a tint here and
 * an option in that card's `select`, or it cannot be chosen there.
 */
const METHOD_TINTS = { GET: TINTS.success, POST: TINTS.accent, PUT: TINTS.info, DELETE: TINTS.destructive };
/**
 * The names cross over: a warning takes the colour called 'info', and an info alert takes
 * 'accent'. `as const` keeps the values as literal types; as plain strings they would no longer
 * fit a badge colour that accepts a fixed set of names.
 */
const SEVERITY_COLORS = { critical: 'destructive', warning: 'info', info: 'accent' } as const;
/**
 * These set the text colour only. `Moment` paints its dot and halo with the current colour, so one
 * class here tints both. Write the class names out in full, because Tailwind finds them by
 * scanning the source and would miss names put together at run time.
 */
const EVENT_COLORS = {
  commit: 'text-foreground',
  deploy: 'text-success',
  incident: 'text-destructive',
  milestone: 'text-accent',
};

interface TimelineEvent extends Texts<'time' | 'label'> {
  type: keyof typeof EVENT_COLORS;
}

/**
 * Only `method` and `url` are required and both have an entry under `props`, which is why this
 * card needs no `mockData`.
 */
export const requestCard = defineCard<{
  method: keyof typeof METHOD_TINTS;
  url: string;
  body?: string;
  /**
   * Left out for a request that has no answer yet; the card then shows no status badge.
   */
  statusCode?: number;
}>({
  id: 'api',
  name: 'API Request',
  description: 'HTTP request card with method badge and cURL export',
  // The code is compared with undefined, not tested for truth, because React would print a bare 0
  // if `statusCode &&` met a zero. Codes below 400 get the success colour, so 200 and 302 do and
  // 404 does not. A missing or empty `body` leaves out the code box.
  face: ({ method, url, body, statusCode }) => ({
    icon: Globe,
    title: 'API Request',
    actions: { 'Copy as cURL': 'Copy cURL', 'Send Request': 'Send' },
    body: (
      <>
        <p className="flex items-center gap-2">
          <span className={cn('rounded-[4px] px-1.5 py-0.5 text-[11px] font-bold', METHOD_TINTS[method])}>
            {method}
          </span>
          <span className="flex-1 truncate font-mono [font-variant-ligatures:none]">{url}</span>
          {statusCode !== undefined && (
            <StatusBadge label={String(statusCode)} color={statusCode < 400 ? 'success' : 'destructive'} />
          )}
        </p>
        {body && <CodeBox>{body}</CodeBox>}
      </>
    ),
  }),
  props: {
    method: select('GET', 'HTTP method', { GET: 'GET', POST: 'POST', PUT: 'PUT', DELETE: 'DELETE' }),
    url: text('https://api.example.com/users', 'URL', 'https://api.example.com'),
  },
  variants: [
    {
      name: 'GET',
      description: 'Simple GET request',
      props: { url: 'https://payments.example.com/v1/customers?limit=10', statusCode: 200 },
    },
    {
      name: 'POST with Body',
      description: 'POST with JSON body',
      props: { method: 'POST', body: asJson({ name: 'Mika Orrell', email: 'mika@example.com', role: 'admin' }) },
    },
  ],
});

export const queryCard = defineCard<Texts<'database' | 'query'> & { resultHeaders: string[]; resultRows: string[][] }>({
  id: 'db',
  name: 'Database Query',
  description: 'SQL query card with result preview',
  // The headers decide whether a result is shown: with an empty `resultHeaders`, caption and table
  // are both left out, even if there are rows. The caption counts the rows handed in, not the
  // LIMIT in the query text, so the variant below, with LIMIT 5 and three rows, is counted as 3.
  // The cells of a row must follow the order of the headers.
  face: ({ database, query, resultHeaders, resultRows }) => ({
    icon: Database,
    title: 'Database Query',
    tag: database,
    actions: { 'Copy SQL': 'Copy SQL', 'Export Results': 'Export', 'Run Query': 'Run query' },
    body: (
      <>
        <CodeBox>{query}</CodeBox>
        {resultHeaders.length > 0 && (
          <>
            <Caption>{countOf(resultRows.length, 'row')} returned</Caption>
            <SimpleTable headers={resultHeaders} rows={resultRows} />
          </>
        )}
      </>
    ),
  }),
  props: { database: text('production', 'Database name', 'production') },
  // Empty headers stand for a query that has not been run, so just the SQL appears.
  mockData: () => ({ query: 'SELECT * FROM users LIMIT 5;', resultHeaders: [], resultRows: [] }),
  variants: [
    {
      name: 'Select Query',
      description: 'Query with results',
      props: {
        query:
          "SELECT name, email, plan, created_at\nFROM users\nWHERE plan = 'enterprise'\nORDER BY created_at DESC\nLIMIT 5;",
        resultHeaders: ['name', 'email', 'plan', 'created_at'],
        resultRows: [
          ['Mika Orrell', 'mika@example.com', 'enterprise', '2026-01-15'],
          ['Ren Halvik', 'ren@example.com', 'enterprise', '2026-01-08'],
          ['Noa Tesseri', 'noa@example.com', 'enterprise', '2025-12-19'],
        ],
      },
    },
  ],
});

export const deploymentCard = defineCard<
  Texts<'environment' | 'commit' | 'status' | 'url' | 'branch'> & { statusColor: BadgeColor }
>({
  id: 'deploy',
  name: 'Deployment',
  description: 'Deployment card with environment and status info',
  // `status` and `statusColor` are separate fields and neither is derived from the other, so they
  // have to be changed together. The 'Deployed' variant does this with 'Live' and 'success'.
  face: ({ environment, commit, status, statusColor, url, branch }) => ({
    icon: Rocket,
    title: 'Deployment',
    tag: <StatusBadge label={status} color={statusColor} />,
    brandColor: BRAND.vercel,
    actions: { 'View Logs': 'View logs', Rollback: 'Rollback', Deploy: 'Deploy' },
    body: <MetaRows rows={{ Environment: environment, Branch: branch, Commit: commit, URL: url }} />,
  }),
  props: { environment: text('production', 'Environment', 'production') },
  // The first variant sets just the environment and the commit, so status, colour, URL and branch
  // have their values only here.
  mockData: () => ({
    commit: '4be71c',
    status: 'Ready',
    statusColor: 'info',
    url: 'https://app.example.com',
    branch: 'main',
  }),
  variants: [
    {
      name: 'Ready to Deploy',
      description: 'Production deployment',
      props: { environment: 'Production', commit: '4be71c9 — Add action cards' },
    },
    {
      name: 'Deployed',
      description: 'Successful deployment',
      props: {
        environment: 'Staging',
        commit: 'd20a8f3 — Retry failed webhooks',
        status: 'Live',
        statusColor: 'success',
        url: 'https://staging.example.com',
        branch: 'feat/webhook-retries',
      },
    },
  ],
});

export const alertCard = defineCard<
  Texts<'title' | 'description' | 'resource' | 'timestamp'> & { severity: keyof typeof SEVERITY_COLORS }
>({
  id: 'alert',
  name: 'Notification / Alert',
  description: 'System alert card with severity levels',
  // The card title is the fixed word 'Alert', and the alert's own title becomes the headline in
  // the body. Severity drives both the badge and the brand colour: 'critical' gives the label
  // 'CRITICAL', the badge colour 'destructive' and the brand colour `var(--destructive)`. Each
  // value in `SEVERITY_COLORS` must therefore also be the name of a CSS variable in the theme.
  face: ({ severity, title, description, resource, timestamp }) => ({
    icon: Bell,
    title: 'Alert',
    tag: <StatusBadge label={severity.toUpperCase()} color={SEVERITY_COLORS[severity]} />,
    brandColor: `var(--${SEVERITY_COLORS[severity]})`,
    actions: { Silence: 'Silence', Escalate: 'Escalate', Acknowledge: 'Acknowledge' },
    body: (
      <>
        <Headline>{title}</Headline>
        <Remark>{description}</Remark>
        <MetaRows rows={{ Resource: resource, Time: timestamp }} />
      </>
    ),
  }),
  props: { severity: select('warning', 'Severity', { critical: 'Critical', warning: 'Warning', info: 'Info' }) },
  mockData: () => ({ title: 'Alert', description: 'Details', resource: 'server', timestamp: 'now' }),
  variants: [
    {
      name: 'Critical',
      description: 'Critical system alert',
      props: {
        severity: 'critical',
        title: 'Database connection pool exhausted',
        description: 'All 100 connections are in use. New requests are queued. They wait 8 seconds on average.',
        resource: 'databases/production/primary',
        timestamp: '2 minutes ago',
      },
    },
    {
      name: 'Warning',
      description: 'Warning alert',
      props: {
        title: 'Memory usage above 85%',
        description: 'Usage has been climbing for an hour. At this pace it is full by evening.',
        resource: 'api-server-03',
        timestamp: '15 minutes ago',
      },
    },
    {
      name: 'Info',
      description: 'Informational alert',
      props: {
        severity: 'info',
        title: 'SSL certificate renewal scheduled',
        description: 'The certificate of https://app.example.com is renewed in 7 days.',
        resource: 'app.example.com',
        timestamp: '1 hour ago',
      },
    },
  ],
});

export const timelineCard = defineCard<Texts<'title' | 'dateRange'> & { events: TimelineEvent[] }>({
  id: 'timeline',
  name: 'Timeline',
  description: 'Chronological event timeline with type indicators',
  // Events appear in the order given, since nothing here sorts them or reads their times; the
  // variant lists the newest first. The index serves as key because an event has no id, and two
  // events may share a label or a time.
  face: ({ title, dateRange, events }) => ({
    icon: GitCommitHorizontal,
    title,
    tag: dateRange,
    actions: { Copy: 'Copy', Filter: 'Filter', Export: 'Export' },
    body: (
      <ol>
        {events.map((event, index) => (
          <Moment key={index} {...event} />
        ))}
      </ol>
    ),
  }),
  props: {
    title: text('Project Timeline', 'Timeline title', 'Changelog'),
    dateRange: text('Feb 3-9, 2026', 'Date range', 'Feb 1-9'),
  },
  mockData: () => ({ events: [{ time: 'Now', label: 'Event', type: 'commit' }] }),
  variants: [
    {
      name: 'Project Timeline',
      description: 'Week of project activity',
      props: {
        title: 'Action Cards — Week 6',
        events: [
          { time: 'Feb 9, 3:30 PM', label: 'Released to everybody', type: 'milestone' },
          { time: 'Feb 9, 11:00 AM', label: 'Deployed to production', type: 'deploy' },
          { time: 'Feb 8, 4:45 PM', label: 'Add the brand colours', type: 'commit' },
          { time: 'Feb 7, 10:20 AM', label: 'Fix the footer on narrow cards', type: 'commit' },
          { time: 'Feb 6, 2:10 PM', label: 'Staging down for 12 minutes', type: 'incident' },
          { time: 'Feb 4, 9:00 AM', label: 'Design approved', type: 'milestone' },
          { time: 'Feb 3, 1:15 PM', label: 'First sketch of the card', type: 'commit' },
        ],
      },
    },
  ],
});

/**
 * Draws one event as a list item with a dot, a label and a time. It is a function declaration and
 * therefore hoisted, so the card above can refer to it.
 */
function Moment({ time, label, type }: TimelineEvent) {
  // The sizes depend on each other. The connecting line starts at 17px, which is the dot's 3px
  // margin plus its 14px height, and runs 3px past the item to meet the top of the next dot. Its
  // left offset of 6.5px centres a 1px line under a 14px dot: (14 - 1) / 2. The gap between events
  // is padding inside the item, so the line spans it; a margin would break the line. The last item
  // has neither line nor padding. The `aria-label` gives the event type to those who cannot see
  // the colour.
  return (
    <li className="group relative flex gap-[12px] not-last:pb-[12px]">
      <span className="absolute top-[17px] -bottom-[3px] left-[6.5px] w-px bg-foreground/10 group-last:hidden" />
      <span
        role="img"
        aria-label={type}
        className={cn(
          'mt-[3px] grid size-[14px] shrink-0 place-items-center rounded-full bg-current/10',
          EVENT_COLORS[type],
        )}
      >
        <span className="size-[6px] rounded-full bg-current" />
      </span>
      <div>
        <p>{label}</p>
        <Caption>{time}</Caption>
      </div>
    </li>
  );
}
