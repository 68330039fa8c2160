// Runs in every page of the application before the page's own scripts. ../page-script-options.ts says how.
import type { PageSetup } from '../page-script-options.ts';
import { dropBrowserHabits } from './browser-habits.ts';
import { giveKeysToDialogs } from './dialog.ts';
import { watchFocus } from './focus.ts';
import { openLink } from './link.ts';
import { stayInside } from './navigation.ts';

declare const shellPage: PageSetup;

const { report, ...link } = openLink(shellPage.linkAddress, shellPage.ticket);
shellPage.link = { ...link, versions: shellPage.versions };

dropBrowserHabits(report, shellPage.isDevelopment);
giveKeysToDialogs(); // after the habits, which then hold in dialogs too
stayInside(report);
watchFocus(report);

const darkness = matchMedia('(prefers-color-scheme: dark)');
const reportDarkness = () => report({ kind: 'dark', isDark: darkness.matches });
darkness.addEventListener('change', reportDarkness);
reportDarkness();

// The shell answers for the page whether it may be closed, and nothing is drawn.
addEventListener('beforeunload', (event) => event.preventDefault());
