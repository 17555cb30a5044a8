import { createContext, type ReactNode } from 'react'
import type { MenuCommand } from '../../../shared/menus.ts'
import type { TypedPath } from '../../lib/typed-path/typed-path.ts'

export type MenuApp = { slug: string; name: string; icon?: ReactNode }
export type MenuPage = { url: string; title?: string }
export type MenuFile = { path: string; name: string }
/** A page for developers, by its address in the window. */
export type MenuDebugPage = { label: string; to: string }

/** What is at a path on this computer. `notice` says why nothing opens. */
export type LocatedPath = { kind: 'file' | 'folder' | 'refused'; path: string } | { kind: 'missing' | 'failed'; notice: string }

/** What the command menu finds besides chats and places. A capability that is not there yet is offered nowhere. */
export type CommandMenuServices = {
  apps?: readonly MenuApp[]
  /** Only in developer mode. */
  debugPages?: readonly MenuDebugPage[]
  /** The pages that the person visited, the last one first. They are followed only while something is looked for. */
  usePages?: (isLooking: boolean) => readonly MenuPage[]
  /** The files that the person opened, the last one first. */
  useFiles?: (isLooking: boolean) => readonly MenuFile[]
  /** What the app's menu can do now. */
  useCommands?: () => readonly MenuCommand[]
  runCommand?: (id: string) => void
  /** Calls `onSlow` when the answer is slow in coming. */
  locatePath?: (path: TypedPath, onSlow: () => void) => Promise<LocatedPath>
}

export const CommandMenuServicesContext = createContext<CommandMenuServices>({})
