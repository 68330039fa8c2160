import { endProcessesWith } from '../../utils/processes.ts';

// Ends the remaining processes of a runtime after the application has crashed. Started by `guardAgainstCrash`.
endProcessesWith(`ZORVA_RUN_ID=${process.env.ZORVA_RUN_ID}`);
