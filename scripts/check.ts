import { checkSources } from './check-sources.ts';

process.exit((await checkSources()) ? 0 : 1);
