import { endProcessesWith } from '../../utils/processes.ts';

// This program is started by `guardAgainstCrash`.
endProcessesWith(`ZORVA_RUN_ID=${process.env.ZORVA_RUN_ID}`);
