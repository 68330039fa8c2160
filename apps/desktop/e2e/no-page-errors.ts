import { afterEach, expect } from 'vitest';
import { pageErrors } from './running-application.ts';

// Fails each test during which a page has thrown an uncaught error.
afterEach(() => expect(pageErrors.splice(0)).toEqual([]));
