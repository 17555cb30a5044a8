/** The shell variables that name the agent's folders. */
export const FOLDER_VARIABLES = {
  chats: 'TESSELWICK_CHATS',
  files: 'TESSELWICK_FILES',
  project: 'TESSELWICK_PROJECT',
  skill: 'TESSELWICK_SKILL',
  work: 'TESSELWICK_WORK',
  workspaceSkills: 'TESSELWICK_WORKSPACE_SKILLS',
} as const
