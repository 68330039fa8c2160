import { afterEach, expect } from 'vitest';
import { pageErrors } from './running-application.ts';

// Whatever a test looks at: an error that nothing in a page has caught fails it.
afterEach(() => expect(pageErrors.splice(0)).toEqual([]));
