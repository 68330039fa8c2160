import { createContext, use } from 'react';

/**
 * Set to true around a panel at the left edge of the window. The panel's header then leaves room for the window buttons
 * of macOS.
 */
export const StoplightProvider = createContext(false);

export const useCompensateForStoplight = () => use(StoplightProvider);
