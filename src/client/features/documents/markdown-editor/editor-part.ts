import type { CrepeBuilder } from '@milkdown/crepe/builder'
import type { Ctx } from '@milkdown/kit/ctx'
import type { EditorView } from '@milkdown/kit/prose/view'
import type { ComponentType } from 'react'
import type { CommentMarkHost } from '../viewers/comments/step-comment-marks.ts'
import type { OpenTarget } from '../../../kit/tools/open-gestures.ts'
import type { LiveSession } from '../../../common/files/live/open-editors.ts'
import type { LiveMarkdown } from './session/live-markdown.ts'

/** What the parts of the live editor know about the document. Each document has one host for as long as it is open. */
export interface EditorHost {
  /** The file's folder now, with a separator at the end. */
  readonly folder: string
  /** Whether the line breaks within the file's paragraphs are meant, as in an address. This was decided when it was opened. */
  readonly keepsLineBreaks: boolean
  /** The element that contains the editor. It doesn't scroll itself. */
  readonly root: HTMLElement
  /** Asks about the selected text. Undefined if there is no composer for that. */
  readonly ask: (() => void) | undefined
  openLink: (target: OpenTarget, inNewTab: boolean) => void
  /**
   * The address that a picture is loaded from, or "" if it must not be loaded: a document never requests anything from another computer.
   */
  resolveSrc: (address: string) => string
  /** What replaces the code of a fence, if anything. */
  renderFence: (language: string, content: string) => HTMLElement | string | undefined
}

/**
 * One part of the live editor. `EDITOR_PARTS` lists all of them in the order in which they are added.
 *
 * Changes to the document that the person didn't make, such as merges and repairs, must not be undoable: set `addToHistory` to false on
 * their transactions. Changes of appearance belong in decorations. Nothing may change the document when it opens.
 */
export interface EditorPart {
  /** Adds features, plugins, node views, commands and keys, before the editor is built. */
  add?(crepe: CrepeBuilder, host: EditorHost): void
  /** Runs once the editor has been created. The returned function runs before the file's last save. */
  begin?(editor: { ctx: Ctx; view: EditorView }, host: EditorHost): (() => void) | void
  /** Rendered above the first line of text, in the document's column. The rows of the front matter are an example. */
  Above?: ComponentType<DocumentPartProps>
  /** Rendered beside the editor, for portals into it and for floating elements. */
  Beside?: ComponentType<DocumentPartProps>
}

export interface DocumentPartProps {
  host: EditorHost
  session: EditorSession
  /**
   * The front matter with its fences, or "". It changes when another writer changes it. Pass the person's changes to
   * `session.setFrontMatter`.
   */
  frontMatter: string
  /** Changes each time `frontMatter` was read from disk. */
  frontMatterRevision: number
}

export type EditorSession = LiveSession &
  CommentMarkHost &
  Pick<LiveMarkdown, 'placeLeft' | 'putBack' | 'saveAgain'> & {
    /** Changes the front matter as a step of the editor's history. Changes with the same `group` in a row are undone together. */
    setFrontMatter: (frontMatter: string, group?: string) => void
    readonly ctx: Ctx
    readonly view: EditorView
  }
