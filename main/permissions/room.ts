import type { Room } from '../room.ts'
import { lookingAtDisks } from '../base/disks/silent-disks.ts'
import { endingPrograms, letPermissionsFollow } from './following/follow-moves.ts'
import { projectOfChat } from './grants/project-folders.ts'
import { commandLooks } from './mac/macos-prompts.ts'
import { foldersAreTold } from './places/told-folders.ts'

/** Decides what agents may reach. */
export const permissionsRoom = {
  needs: [commandLooks, endingPrograms, lookingAtDisks, projectOfChat],
  opens() {
    letPermissionsFollow()
    // If the system doesn't answer, whoever needs the folders asks again and reports it.
    foldersAreTold().catch(() => {})
  },
} satisfies Room
