/*
 * Defines four sample cards: an email draft, a chat message, a calendar event and a payment link.
 * For each one, `face` turns a set of data into the parts of a card, namely icon, title, colour,
 * actions, body and mostly a tag. The fields it reads have two sources, the entries under `props`
 * and the object from `mockData`, and the two together cover the whole data type. Variants are
 * ready sets of data that may leave fields out. The actions are plain pairs of strings, so no
 * handler that sends or creates something is attached here.
 */
import { Calendar, CreditCard, Hash, Mail } from 'lucide-react';
import { text, toggle } from '../registry/define-entry.ts';
import { defineCard, type Texts } from './define-card.tsx';
import { BRAND, MetaRows, Prose } from './kit.tsx';

/**
 * Part of all four data types. Each `face` hands the flag on unchanged and builds the same title,
 * actions and body either way, so the look of a disconnected card is left to the code that
 * receives the result.
 */
interface Connected {
  sourceConnected: boolean;
}

export const emailCard = defineCard<Texts<'to' | 'subject' | 'body'> & Connected>({
  id: 'email',
  name: 'Email Draft',
  description: 'Email draft card with Gmail branding and Send action',
  // The recipient is used twice, as the tag and in the first row, so both places follow a change
  // of `to`.
  face: ({ to, subject, body, sourceConnected }) => ({
    icon: Mail,
    title: 'Email Draft',
    tag: to,
    brandColor: BRAND.gmail,
    sourceConnected,
    actions: { Copy: 'Copy email', 'Send via Gmail': 'Send email' },
    body: (
      <>
        <MetaRows rows={{ 'To:': to, 'Subject:': <span className="font-medium">{subject}</span> }} />
        <hr />
        <Prose>{body}</Prose>
      </>
    ),
  }),
  props: {
    to: text('mika@example.com', 'Recipient', 'name@example.com'),
    subject: text('Q1 Performance Report', 'Subject', 'Subject line'),
    sourceConnected: toggle(true, 'Gmail connected'),
  },
  // `body` has no entry under `props`, so its starting text has to come from here.
  mockData: () => ({ body: 'Hi Mika,\n\nThe report is attached.\n\nThanks,\nRen' }),
  variants: [
    {
      name: 'Default',
      description: 'Standard email',
      props: {
        to: 'mika.orrell@example.com',
        subject: 'Q1 Performance Report Review',
        body: [
          'Hi Mika,',
          'Three things stand out in the first quarter:',
          '• Revenue rose by 18%\n• 64 new customers signed up\n• Churn fell to 1.9%',
          'Best,\nRen',
        ].join('\n\n'),
      },
    },
    {
      name: 'Disconnected',
      description: 'Gmail not connected',
      props: {
        to: 'team@example.com',
        subject: 'Sprint Retro Notes',
        body: 'Hi all,\n\nAction items:\n1. Shorten the standup\n2. Fix the flaky test\n3. Review within a day',
        sourceConnected: false,
      },
    },
  ],
});

export const slackCard = defineCard<Texts<'channel' | 'message'> & Connected>({
  id: 'slack',
  name: 'Slack Message',
  description: 'Slack message card with Send action',
  // `channel` must come without the hash sign, because it is added here for both the tag and the
  // action. The action label is a computed key: 'general' gives 'Send to #general', while its
  // value stays 'Send Slack' for every channel.
  face: ({ channel, message, sourceConnected }) => ({
    icon: Hash,
    title: 'Slack Message',
    tag: `#${channel}`,
    brandColor: BRAND.slack,
    sourceConnected,
    actions: { Copy: 'Copy', [`Send to #${channel}`]: 'Send Slack' },
    body: <Prose>{message}</Prose>,
  }),
  props: { channel: text('engineering', 'Channel', 'engineering'), sourceConnected: toggle(true, 'Slack connected') },
  mockData: () => ({ message: 'The database migration is halfway done.' }),
  variants: [
    {
      name: 'Default',
      description: 'Team update',
      props: {
        message: 'Hi all, news of the migration:\n\n• Accounts: done\n• Billing: 70%\n• Search: starts on Monday',
      },
    },
    {
      name: 'Disconnected',
      description: 'Slack not connected',
      props: { channel: 'general', message: 'The all-hands starts in 15 minutes.', sourceConnected: false },
    },
  ],
});

export const calendarCard = defineCard<
  Texts<'title' | 'date' | 'time' | 'location'> & { attendees: string[] } & Connected
>({
  id: 'calendar',
  name: 'Calendar Event',
  description: 'Calendar event with Create Event action',
  // The event's own title becomes the card title, and there is no tag. Attendees are joined into
  // one string: two addresses get a comma between them, one stands alone, and an empty list gives
  // an empty string.
  face: ({ title, date, time, location, attendees, sourceConnected }) => ({
    icon: Calendar,
    title,
    brandColor: BRAND.googleCalendar,
    sourceConnected,
    actions: { Copy: 'Copy', 'Create Event': 'Create event' },
    body: <MetaRows rows={{ Date: date, Time: time, Location: location, Attendees: attendees.join(', ') }} />,
  }),
  props: {
    title: text('Sprint Planning', 'Event title', 'Meeting'),
    sourceConnected: toggle(true, 'Calendar connected'),
  },
  // `date` and `time` are display strings that nothing here parses, so they may have any form,
  // such as '2-3 PM' here and a full range with a time zone in a variant.
  mockData: () => ({ date: 'Tue, Feb 10', time: '2-3 PM', location: 'Zoom', attendees: ['mika@example.com'] }),
  variants: [
    {
      name: 'Default',
      description: 'Standard meeting',
      props: {
        date: 'Tue, Feb 10, 2026',
        time: '2:00 PM - 3:00 PM PST',
        attendees: ['mika@example.com', 'ren@example.com'],
      },
    },
    {
      name: 'Disconnected',
      description: 'Calendar not connected',
      props: {
        title: '1:1 with Manager',
        date: 'Wed, Feb 11, 2026',
        time: '10:00 AM - 10:30 AM PST',
        location: 'Room B',
        sourceConnected: false,
      },
    },
  ],
});

export const paymentCard = defineCard<Texts<'amount' | 'currency' | 'description'> & Connected>({
  id: 'payment',
  name: 'Payment Link',
  description: 'Stripe payment link card',
  // `amount` is text that already holds its currency sign, and no number formatting takes place:
  // '$99.00' and 'USD' give '$99.00 USD', in the tag and again in the body. `description` is what
  // is being paid for, not the description of the card above.
  face: ({ amount, currency, description, sourceConnected }) => ({
    icon: CreditCard,
    title: 'Payment Link',
    tag: `${amount} ${currency}`,
    brandColor: BRAND.stripe,
    sourceConnected,
    actions: { Copy: 'Copy', 'Create Link': 'Create link' },
    body: (
      <MetaRows
        rows={{
          Amount: <span className="text-[18px] font-medium">{`${amount} ${currency}`}</span>,
          Description: description,
        }}
      />
    ),
  }),
  props: {
    amount: text('$99.00', 'Amount', '$99'),
    currency: text('USD', 'Currency', 'USD'),
    sourceConnected: toggle(true, 'Stripe connected'),
  },
  mockData: () => ({ description: 'Pro Plan' }),
  variants: [
    { name: 'Default', description: 'Monthly sub', props: { description: 'Pro Plan — Monthly subscription' } },
    {
      name: 'Disconnected',
      description: 'Stripe not connected',
      props: { amount: '$499.00', description: 'Enterprise Plan — Annual', sourceConnected: false },
    },
  ],
});
