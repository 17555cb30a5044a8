import { createContext, type ComponentType, type ReactNode } from 'react'
import type { ImageKind } from './image-policy.ts'

/** What the surface tells the cards drawn in its text. */
type MarkdownChat = {
  /** The chat whose files the text names. */
  chatId?: string
  /** Versions the addresses that cards load: the id of a reply's text part. */
  assetVersion?: string
  isStreaming?: boolean
}
export const MarkdownChatContext = createContext<MarkdownChat>({})

/** How the text that is being drawn treats pictures, and where it lies. */
export type MarkdownSurface = {
  /** The address of the Markdown file being shown; none for the text of a chat. */
  documentUrl?: string
  imageKinds?: readonly ImageKind[]
  hideImages?: boolean
}
export const MarkdownSurfaceContext = createContext<MarkdownSurface>({})

/** The address of the file that a text stands in, where the text may name other files and not show them. */
export const LinkBaseContext = createContext<string | undefined>(undefined)

/** Whether what is drawn stands in a link. */
export const IsInLinkContext = createContext(false)

/** Pictures that a text holds itself, by the short addresses that stand for them: reading one as text takes seconds. */
export const HeldPicturesContext = createContext<ReadonlyMap<string, string>>(new Map())

/** What draws the files that a text names. Whoever knows a chat's files provides it; without it the names stand as links. */
export type FilePieces = {
  /** A `files` fence, by its text. */
  FilesFence?: ComponentType<{ content: string }>
  /** A link whose destination is a path. */
  FileLink?: ComponentType<{ children?: ReactNode; className?: string; path: string }>
  /** A picture of a chat's folder. */
  FileImage?: ComponentType<{ alt: string; path: string }>
}
export const FilePiecesContext = createContext<FilePieces>({})

/** The draft whose composer draws Markdown, for what is drawn in it. */
export const ComposerDraftContext = createContext<{ draftId: string } | undefined>(undefined)
