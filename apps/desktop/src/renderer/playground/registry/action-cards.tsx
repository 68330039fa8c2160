/*
 * Gathers the action card entries from the modules that define them, grouped by subject, into one
 * list for the playground's registry.
 */
import { codeFileCard, commandCard, configCard, diffCard, pullRequestCard } from '../action-cards/code-cards.tsx';
import { chartCard, dataTableCard, spreadsheetCard } from '../action-cards/data-cards.tsx';
import {
  comparisonCard,
  contactCard,
  meetingCard,
  researchCard,
  translationCard,
} from '../action-cards/knowledge-cards.tsx';
import { attachmentCard, documentCard, imageCard, linkCard, pdfCard } from '../action-cards/media-cards.tsx';
import { calendarCard, emailCard, paymentCard, slackCard } from '../action-cards/message-cards.tsx';
import { alertCard, deploymentCard, queryCard, requestCard, timelineCard } from '../action-cards/operations-cards.tsx';
import { cronCard, formCard, issueCard, kanbanCard } from '../action-cards/task-cards.tsx';

/**
 * The list has its own order, which mixes the groups of the imports. Importing a card is not
 * enough to include it: a new card must also be added here, at the position where it should come
 * in the list.
 */
export const actionCardsComponents = [
  emailCard,
  commandCard,
  slackCard,
  codeFileCard,
  calendarCard,
  paymentCard,
  formCard,
  issueCard,
  dataTableCard,
  spreadsheetCard,
  chartCard,
  pdfCard,
  imageCard,
  pullRequestCard,
  requestCard,
  queryCard,
  configCard,
  deploymentCard,
  documentCard,
  meetingCard,
  linkCard,
  alertCard,
  attachmentCard,
  diffCard,
  cronCard,
  researchCard,
  comparisonCard,
  translationCard,
  contactCard,
  kanbanCard,
  timelineCard,
];
