import { createContext, useContext, type ComponentType, type ReactNode } from 'react'
import type { DataParts } from '@tesselwick/workspace/lib/session-message/data-parts/catalogue.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { ReasoningPart, ToolPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import type { StepPart } from '@tesselwick/workspace/lib/transcript/step-part.ts'

// What the pieces of a transcript agree on. `TranscriptScrollContext`, which hands scrolling back to the reader, lies with the
// code blocks, since documents use it too; `MessageScrollerProvider` fills it.

/** A file as it is sent: by its place on this computer, or with its bytes. */
export type SentFile = { filename: string; mimeType?: string; size?: number } & ({ path: string } | { content: string })
/** What a composer hands over. */
export type Submit = { prompt: string; modelURI?: string; files?: SentFile[]; folders?: { path: string }[] }
/** What of it stands in the chat until its message is there. */
export type SentWords = Pick<Submit, 'files' | 'folders' | 'prompt'> & {
  asks?: DataParts['asks']['asks']
  viewing?: DataParts['viewContext']
}
export type RunAgainOptions = { ifIdle?: boolean; modelURI?: string }

/** The ways in which a chat's screen sends to the agent. */
export type ConversationSends = {
  onSubmit: (value: Submit) => void
  /** Sends words as the person's next message. */
  onSend: (words: string) => void
  onRetry: (prompt: string) => void
  /** Runs a turn on the messages that are there. */
  onRunAgain: (options?: RunAgainOptions) => void
  /** Makes a model the chat's, and runs the turn again on it. */
  onModelChange: (modelURI: string) => void
  onContinue: () => void
}

/** The one line that every row of work is drawn as. */
export type RowLineProps = {
  /** Stands in the 20 px box at the left. */
  mark: ReactNode
  label: ReactNode
  /** After the label: the apps and sites that the row reached. */
  places?: ReactNode
  /** At the right end, such as a running clock. */
  right?: ReactNode
  /** A second line. A row that is working keeps one for as long as it works, so that its height holds. */
  detail?: ReactNode
  isOpen?: boolean
  /** The row opens and closes on a press; without it, it cannot be pressed. */
  onClick?: () => void
  /** The id of the step that it stands for. */
  rowId?: string
  isLive?: boolean
  /** The next row belongs to the same run of work: the thread goes on to its mark. */
  goesOn?: boolean
  /** What stands under the line while the row is open. */
  children?: ReactNode
}

/** A command that the agent left running. */
export type RunningProcess = { id: string; sessionId?: SessionId; command?: string; startedAt?: number }

/** What a card knows of the call that it draws. */
export type ToolCallSession = { backgroundProcess?: RunningProcess; isRunning: boolean; isStreaming: boolean }
export const ToolCallSessionContext = createContext<ToolCallSession>({ isRunning: false, isStreaming: false })
export const useToolCallSession = (): ToolCallSession => useContext(ToolCallSessionContext)

export type ToolCardProps = { chatId?: string; part: ToolPart; onRetry?: (prompt: string) => void }

/** An app as the cards that ask for it follow it. */
export type ConnectableApp = {
  slug: string
  status: string
  /** As the agent or the person named it. */
  account?: string
  connection?: { account?: string; ended?: string }
}

/**
 * What rows and cards need of the window around the transcript. The chat's screen fills it. Each is optional: without it a card
 * stands, and leaves out the control or the words that need it.
 */
export type TranscriptServices = {
  /** Reads a step's call or thought whole while it is mounted, and draws what `children` make of it: `undefined` until it is there, `null` when it cannot be read. */
  StepRead?: ComponentType<{ step: StepPart; children: (part: ToolPart | ReasoningPart | null | undefined) => ReactNode }>
  /** Cards that other rooms draw, by their tool's name: questions, generated images, feedback. */
  cards?: Partial<Record<string, ComponentType<ToolCardProps>>>

  /** Sends a prompt again, for cards in opened steps. */
  onRetry?: ConversationSends['onRetry']

  /** What the chat's agent left running. */
  runningProcesses?: readonly RunningProcess[]
  stopProcess?: (input: { id: string; processId: string; sessionId?: string }) => Promise<unknown>
  stopAllProcesses?: (input: { id: string; sessionId?: string }) => Promise<unknown>

  /** Opens the page of the settings that says what the agent may do. */
  openPermissions?: () => void
  /** Opens the sign-in and add-provider modal; `onDone` once the person has completed it. */
  openLogin?: (onDone: () => void) => void
  modelName?: (modelId: string) => string

  /** The window's apps; absent until they were read. */
  apps?: readonly ConnectableApp[]
  /** The apps whose sign-in this window started and waits for. */
  signInsWaiting?: ReadonlySet<string>
  /** What the person does to connect one: gives a key, signs in, or allows a program. It stands under the app's row. */
  ConnectApp?: ComponentType<{ chatId?: string; slug: string }>
  skipApp?: (slug: string) => void
}
export const TranscriptServicesContext = createContext<TranscriptServices>({})
export const useTranscriptServices = (): TranscriptServices => useContext(TranscriptServicesContext)
