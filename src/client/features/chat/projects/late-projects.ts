/*
 * Wraps components in `late`, each with a function that imports its module only when called, so
 * importing from here doesn't load their code. A static import of the same modules elsewhere in
 * the first bundle would undo that.
 */
import { late } from '../../../kit/ui/late.tsx'

// The window's components for projects. They load later, because the first frame doesn't need them for a person without projects.

export const RowProject = late(async () => (await import('./chat-project.tsx')).RowProject)
export const TagControl = late(async () => (await import('./chat-project.tsx')).TagControl)
export const ChatProject = late(async () => (await import('./chat-project.tsx')).ChatProject)
export const InboxProjects = late(async () => (await import('./inbox-projects.tsx')).InboxProjects)
export const RailProjects = late(async () => (await import('./rail-projects.tsx')).RailProjects)
export const ProjectMenu = late(async () => (await import('./project-menu.tsx')).ProjectMenu)
export const ProjectModals = late(async () => (await import('./project-modals-shown.tsx')).ProjectModals)
export const DraftProject = late(async () => (await import('./draft-project.tsx')).DraftProject)
/**
 * Comes from the same module as DraftProject, so one load serves both.
 */
export const NewChatHead = late(async () => (await import('./draft-project.tsx')).NewChatHead)
export const InboxProjectHead = late(async () => (await import('./inbox-project-head.tsx')).InboxProjectHead)
