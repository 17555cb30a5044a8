import { prepareBundledSkills } from './bundled-skills.ts'
import { skillEnvironments } from './set-up-skill.ts'
import { skillsSource } from '../../base/turns/setup-sources.ts'
import type { Room } from '../../room.ts'
import { ensureNodeEnvironment } from './environments/node-environment.ts'
import { ensurePythonEnvironment } from './environments/python-environment.ts'
import { skillProcedures } from './procedures.ts'
import { skillsForAgents } from './skills-for-agents.ts'

/** Folders of instructions, from wherever on this computer, by which agents know how a kind of work is done. */
export const skillsRoom = {
  procedures: { workspace: { skill: skillProcedures } },
  needs: [skillEnvironments],
  gives: [
    skillsSource.from(skillsForAgents),
    skillEnvironments.from({
      node: ({ chatId, signal, skillDir }) => ensureNodeEnvironment(chatId, signal, skillDir),
      python: ({ chatId, signal, skillDir }) => ensurePythonEnvironment(chatId, signal, skillDir),
    }),
  ],
  opens: (config) => void prepareBundledSkills(config),
} satisfies Room
