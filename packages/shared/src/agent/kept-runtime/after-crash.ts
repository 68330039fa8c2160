import { endProcessesWith } from '../../utils/processes.ts';

// A program of its own, which `guardAgainstCrash` starts.
endProcessesWith(`ZORVA_RUN_ID=${process.env.ZORVA_RUN_ID}`);
