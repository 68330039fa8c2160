import { configure } from '@testing-library/react';
import { PATIENCE_MS } from '../apps/desktop/e2e/patience.ts';

configure({ asyncUtilTimeout: PATIENCE_MS });
