import { prepareBundledSkills } from './bundled-skills.ts'
import { skillEnvironments } from './set-up-skill.ts'
import { skillsSource } from '../../base/turns/setup-sources.ts'
import type { Room } from '../../room.ts'
import { skillInstalls } from './environments/environment.ts'
import { ensureNodeEnvironment } from './environments/node-environment.ts'
import { ensurePythonEnvironment } from './environments/python-environment.ts'
import { skillProcedures } from './procedures.ts'
import { skillsForAgents } from './skills-for-agents.ts'

/** Skills are folders of instructions, found in many places on the computer, that teach agents how to do a kind of work. */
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
  holds: skillInstalls,
  opens: (config) => void prepareBundledSkills(config),
} satisfies Room
