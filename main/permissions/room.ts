import type { Joined } from '@tesselwick/shared/joint.ts'
import { projectOfChat } from './grants/project-folders.ts'
import { commandLooks } from './mac/macos-prompts.ts'

/** Decides what agents may reach. */
export const permissionsRoom = { needs: [commandLooks, projectOfChat] } satisfies Joined
