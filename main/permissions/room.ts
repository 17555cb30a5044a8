import { WINDOW_ID } from '@tesselwick/workspace/lib/ids/window-id.ts'
import type { Room } from '../room.ts'
import { lookingAtDisks } from '../base/disks/silent-disks.ts'
import { endingPrograms, letPermissionsFollow } from './following/follow-moves.ts'
import { folderReach } from './grants/folder-reach.ts'
import { projectOfChat } from './grants/project-folders.ts'
import { commandLooks } from './mac/macos-prompts.ts'

/** Decides what agents may reach. */
export const permissionsRoom = {
  needs: [commandLooks, endingPrograms, lookingAtDisks, projectOfChat],
  opens() {
    letPermissionsFollow()
    // What the person closed can have been renamed while the app was closed. Whoever needs the folders asks again and reports a failure.
    folderReach(WINDOW_ID).catch(() => {})
  },
} satisfies Room
