import type { Room } from '../room.ts'
import { endingPrograms, letPermissionsFollow } from './following/follow-moves.ts'
import { projectOfChat } from './grants/project-folders.ts'
import { commandLooks } from './mac/macos-prompts.ts'

/** Decides what agents may reach. */
export const permissionsRoom = {
  needs: [commandLooks, endingPrograms, projectOfChat],
  opens: () => void letPermissionsFollow(),
} satisfies Room
