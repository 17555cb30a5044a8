import { getDefaultStore } from 'jotai'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { ostrelModalAtom } from '../../../common/modals/ostrel-modal.ts'

export const projectDetailsModalAtom = ostrelModalAtom<{ projectId: string }>()
export const openProjectDetails = (projectId: string): void => getDefaultStore().set(projectDetailsModalAtom, { projectId })

/** A project to be created: the typed name, and the chat or draft that it is for. */
export type NewProjectAsked = { name: string; chat?: ChatId; draft?: string }
export const newProjectModalAtom = ostrelModalAtom<NewProjectAsked>()
export const askForNewProject = (asked: NewProjectAsked): void => getDefaultStore().set(newProjectModalAtom, asked)
