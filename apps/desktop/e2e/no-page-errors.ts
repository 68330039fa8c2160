import { afterEach, expect } from 'vitest';
import { pageErrors } from './running-application.ts';

// Fails a test if a page has thrown an uncaught error during the test.
afterEach(() => expect(pageErrors.splice(0)).toEqual([]));
