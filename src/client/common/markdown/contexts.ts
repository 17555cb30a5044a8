import { createContext, type ComponentType, type ReactNode } from 'react'
import type { ImageKind } from './image-policy.ts'

/** What the surface tells the cards in its text. */
type MarkdownChat = {
  /** The chat whose files the text refers to. */
  chatId?: string
  /** The id of the reply's text part. It is part of the URLs that cards load, and tells on which computer the text was written. */
  assetVersion?: string
  isStreaming?: boolean
}
export const MarkdownChatContext = createContext<MarkdownChat>({})

/** How a text treats pictures, and where it is stored. */
export type MarkdownSurface = {
  /** The URL of the Markdown file being shown. Undefined for the text of a chat. */
  documentUrl?: string
  imageKinds?: readonly ImageKind[]
  hideImages?: boolean
}
export const MarkdownSurfaceContext = createContext<MarkdownSurface>({})

/** The URL of the file that contains the text, if the text may link to other files but not show them. */
export const LinkBaseContext = createContext<string | undefined>(undefined)

export const IsInLinkContext = createContext(false)

/** Pictures embedded in a text, by the short addresses that replace them. Parsing such a picture as part of the text would take seconds. */
export const HeldPicturesContext = createContext<ReadonlyMap<string, string>>(new Map())

/**
 * The components that show files mentioned in a text. Surfaces that know a chat's files provide them. Without them, the names are shown as
 * links.
 */
export type FilePieces = {
  /** Renders the text of a `files` fence. */
  FilesFence?: ComponentType<{ content: string }>
  /** Renders a link to a path. */
  FileLink?: ComponentType<{ children?: ReactNode; className?: string; path: string }>
  /** Renders a picture from a chat's folder. */
  FileImage?: ComponentType<{ alt: string; path: string }>
}
export const FilePiecesContext = createContext<FilePieces>({})
