import type { CrepeBuilder } from '@milkdown/crepe/builder'
import type { Ctx } from '@milkdown/kit/ctx'
import type { EditorView } from '@milkdown/kit/prose/view'
import type { ComponentType } from 'react'
import type { AskMarkHost } from '../document-viewers/asks/step-ask-marks.ts'
import type { OpenTarget } from '../links/open-gestures.ts'
import type { LiveSession } from '../../lib/live-files/open-editors.ts'
import type { LiveMarkdown } from './session/live-markdown.ts'

/** What the live editor's parts know of the document around them. One document has one host for as long as it is open. */
export interface EditorHost {
  readonly hostPath: string
  /** The file's folder, with its last separator. */
  readonly folder: string
  /** The element that the editor stands in. It does not scroll itself. */
  readonly root: HTMLElement
  /** Asks about the selected text; nothing where no composer can take it. */
  readonly ask: (() => void) | undefined
  openLink: (target: OpenTarget, inNewTab: boolean) => void
  /** Where a picture is loaded from, or "" for one that must not be: nothing in a document asks another computer for anything. */
  resolveSrc: (address: string) => string
  /** What a fence is drawn as in place of its code, or nothing. */
  renderFence: (language: string, content: string) => HTMLElement | string | undefined
}

/**
 * One room's share of the live editor: `EDITOR_PARTS` lists them all, in the order in which they are added.
 *
 * What changes the document without the person (a merge, a repair) must not be undone by them: mark its transaction with
 * `addToHistory` false. A step that only draws belongs in decorations; nothing may write to the document on opening.
 */
export interface EditorPart {
  /** Adds features, plugins, node views, commands and keys, before the editor is built. */
  add?(crepe: CrepeBuilder, host: EditorHost): void
  /** Begins what needs the drawn editor. What it answers ends it, before the editor itself goes. */
  begin?(editor: { ctx: Ctx; view: EditorView }, host: EditorHost): (() => void) | void
  /** Drawn over the text's first line, in the document's column, such as the front matter's rows. */
  Above?: ComponentType<DocumentPartProps>
  /** Drawn beside the editor, for what React draws into it by portals or floats over it. */
  Beside?: ComponentType<DocumentPartProps>
}

export interface DocumentPartProps {
  host: EditorHost
  session: EditorSession
  /** With its fences, or nothing. It changes when another writer changes it; what the person sets goes to `session.setFrontMatter`. */
  frontMatter: string
  /** Another number each time that `frontMatter` came from the disk. */
  frontMatterRevision: number
}

export type EditorSession = LiveSession &
  AskMarkHost &
  Pick<LiveMarkdown, 'placeLeft' | 'putBack' | 'saveAgain' | 'setFrontMatter'> & {
    readonly ctx: Ctx
    readonly view: EditorView
  }
