import { createContext, type ReactNode } from 'react'
import type { MenuCommand } from '../../../shared/menus.ts'
import type { TypedPath } from '../../common/files/typed-path/typed-path.ts'

export type MenuApp = { slug: string; name: string; icon?: ReactNode }
export type MenuPage = { url: string; title?: string }
export type MenuFile = { path: string; name: string; isFolder?: true }
/** A page for developers. `to` is its address in the window. */
export type MenuDebugPage = { label: string; to: string }

/** What is at a path on this computer. `notice` explains why nothing opens. */
export type LocatedPath = { kind: 'file' | 'folder' | 'refused'; path: string } | { kind: 'missing' | 'failed'; notice: string }

/** What the command menu can search besides chats and places. Anything left out isn't offered. */
export type CommandMenuServices = {
  apps?: readonly MenuApp[]
  /** Only given in developer mode. */
  debugPages?: readonly MenuDebugPage[]
  /** The pages that the person visited, latest first. They are kept up to date only during a search. */
  usePages?: (isLooking: boolean) => readonly MenuPage[]
  /** The files that the person opened, the last one first. */
  useFiles?: (isLooking: boolean) => readonly MenuFile[]
  /** The commands of the app's menu that are available now. */
  useCommands?: () => readonly MenuCommand[]
  runCommand?: (id: string) => void
  /** Calls `onSlow` if the answer takes long. */
  locatePath?: (path: TypedPath, onSlow: () => void) => Promise<LocatedPath>
}

export const CommandMenuServicesContext = createContext<CommandMenuServices>({})
