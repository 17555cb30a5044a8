import { createContext, useContext, type ComponentType, type ReactNode } from 'react'
import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { ReasoningPart, ToolPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import type { StepPart } from '@tesselwick/workspace/lib/transcript/step-part.ts'

// The types and contexts that the parts of a transcript share. `TranscriptScrollContext` lives with the code blocks instead, because
// documents use it too. `MessageScrollerProvider` provides it.

/** A file to send: either its path on this computer, or its content. */
export type SentFile = { filename: string; mimeType?: string; size?: number } & ({ path: string } | { content: string })
export type Submit = { prompt: string; modelURI?: string; files?: SentFile[]; folders?: { path: string }[] }
/** The parts of a submitted message that the chat shows until the message itself arrives. */
export type SentWords = Pick<Submit, 'files' | 'folders' | 'prompt'> & {
  asks?: DataParts['asks']['asks']
  viewing?: DataParts['viewContext']
}
export type RunAgainOptions = { ifIdle?: boolean; modelURI?: string }

/** The ways in which a chat's screen sends something to the agent. */
export type ConversationSends = {
  onSubmit: (value: Submit) => void
  /** Sends text that the person was offered as their next message. */
  onSend: (words: string) => void
  onRetry: (prompt: string) => void
  /** Runs a turn on the existing messages. */
  onRunAgain: (options?: RunAgainOptions) => void
  /** Switches the chat to a model, and runs the turn again on it. */
  onModelChange: (modelURI: string) => void
  onContinue: () => void
}

/** The line that every row of work is drawn as. */
export type RowLineProps = {
  /** Drawn in the 20 px box on the left. */
  mark: ReactNode
  label: ReactNode
  /** Drawn after the label: the apps and sites that the row has used. */
  places?: ReactNode
  /** Drawn at the right end, such as a running clock. */
  right?: ReactNode
  /** A second line. A working row always has one, so that its height doesn't change. */
  detail?: ReactNode
  isOpen?: boolean
  /** Opens and closes the row. Without it, the row can't be clicked. */
  onClick?: () => void
  /** The id of the step that the row shows. */
  rowId?: string
  isLive?: boolean
  /** The next row belongs to the same work, so the thread continues to its mark. */
  goesOn?: boolean
  /** Shown below the line while the row is open. */
  children?: ReactNode
}

/** A command that the agent left running. */
export type RunningProcess = { id: string; sessionId?: SessionId; command?: string; startedAt?: number }

/** What a card knows about the call that it shows. */
export type ToolCallSession = { backgroundProcess?: RunningProcess; isRunning: boolean; isStreaming: boolean }
export const ToolCallSessionContext = createContext<ToolCallSession>({ isRunning: false, isStreaming: false })
export const useToolCallSession = (): ToolCallSession => useContext(ToolCallSessionContext)

export type ToolCardProps = { chatId?: string; part: ToolPart; onRetry?: (prompt: string) => void }

/** What the cards that ask to connect an app know about it. */
export type ConnectableApp = {
  slug: string
  status: string
  /** The account's name, as the agent or the person gave it. */
  account?: string
  connection?: { account?: string; ended?: string }
}

/**
 * What rows and cards need from the window around the transcript. The chat's screen provides it. Each is optional: without it, a card
 * leaves out the control or the text that depends on it.
 */
export type TranscriptServices = {
  /**
   * Loads a step's call or thought in full while it is mounted, and renders `children` with it: `undefined` while it loads, `null` if it
   * can't be read.
   */
  StepRead?: ComponentType<{ step: StepPart; children: (part: ToolPart | ReasoningPart | null | undefined) => ReactNode }>
  /** Cards from other folders, by their tool's name: questions, generated images, feedback. */
  cards?: Partial<Record<string, ComponentType<ToolCardProps>>>

  /** Sends a prompt again, for cards in opened steps. */
  onRetry?: ConversationSends['onRetry']

  runningProcesses?: readonly RunningProcess[]
  stopProcess?: (input: { id: string; processId: string; sessionId?: string }) => Promise<unknown>
  stopAllProcesses?: (input: { id: string; sessionId?: string }) => Promise<unknown>

  /** Opens the settings page for the agent's permissions. */
  openPermissions?: () => void
  /** Opens the dialog to sign in or add a provider. Calls `onDone` once the person has finished it. */
  openLogin?: (onDone: () => void) => void
  modelName?: (modelId: string) => string

  /** The window's apps, or undefined until they have loaded. */
  apps?: readonly ConnectableApp[]
  /** The apps whose sign-in this window has started and is waiting for. */
  signInsWaiting?: ReadonlySet<string>
  /** Shown under an app's row to connect it: the person enters a key, signs in or allows a program. */
  ConnectApp?: ComponentType<{ chatId?: string; slug: string }>
  skipApp?: (slug: string) => void
}
export const TranscriptServicesContext = createContext<TranscriptServices>({})
export const useTranscriptServices = (): TranscriptServices => useContext(TranscriptServicesContext)
