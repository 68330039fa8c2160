// The runtime adds to a conversation every file that a skill or its arguments name after an "@", without a permission
// check. A stranger may have written them. A setting of the runtime prevents this. It also turns off useful additions,
// such as the list of skills, so it is set only while a skill is loading.

const SETTING = 'CLAUDE_CODE_DISABLE_ATTACHMENTS';

const loadingSkills = new Set<string>();

/** Called before the runtime gets the call that loads the skill. */
export function onSkillCall(toolUseId: string): void {
  loadingSkills.add(toolUseId);
  process.env[SETTING] = '1';
}

/** Called before each request to the model. A call that the request contains has ended. */
export function onModelRequest(body: unknown): void {
  for (const id of loadingSkills) if (String(body).includes(id)) loadingSkills.delete(id);
  if (loadingSkills.size === 0) delete process.env[SETTING];
}
