import type { Joined } from '@tesselwick/shared/joint.ts'
import { projectOfChat } from './grants/project-folders.ts'
import { commandLooks } from './mac/macos-prompts.ts'

/** What agents may reach, by whose word. */
export const permissionsRoom = { needs: [commandLooks, projectOfChat] } satisfies Joined
