// Runs in every page of the application, before the page's own scripts. ../page-script-options.ts describes how it is
// built.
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
giveKeysToDialogs(); // after `dropBrowserHabits`, so that the browser's shortcuts stay turned off while a dialog is open
stayInside(report);
watchFocus(report);

const darkness = matchMedia('(prefers-color-scheme: dark)');
const reportDarkness = () => report({ kind: 'dark', isDark: darkness.matches });
darkness.addEventListener('change', reportDarkness);
reportDarkness();

// Makes the browser ask whether the page may be closed. The shell answers this question, so the person never sees it.
addEventListener('beforeunload', (event) => event.preventDefault());
