// Runs in every page of the application before the page's own scripts. See ../page-script-options.ts.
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
giveKeysToDialogs(); // after `dropBrowserHabits`, which then also works in dialogs
stayInside(report);
watchFocus(report);

const darkness = matchMedia('(prefers-color-scheme: dark)');
const reportDarkness = () => report({ kind: 'dark', isDark: darkness.matches });
darkness.addEventListener('change', reportDarkness);
reportDarkness();

// Makes the browser ask whether the page may be closed. The shell answers, and the browser shows no question.
addEventListener('beforeunload', (event) => event.preventDefault());
