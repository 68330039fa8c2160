import { claude } from './test-backends.ts';
import { testConversations } from './test-conversations.ts';
import { testPermissions } from './test-permissions.ts';
import { prepareStage } from './test-stage.ts';

const stage = await prepareStage(claude);

testPermissions(stage);
testConversations(stage);
