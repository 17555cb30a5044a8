import type { AppWindow } from './windows.ts'

/** The main process's end of a page's socket, shaped like one, so that a procedure handler can be opened on it. */
export type Port = {
  send(data: string | ArrayBufferLike | ArrayBufferView): void
  addEventListener(name: 'message', listener: (event: { data: PortData }) => void): void
  addEventListener(name: 'close', listener: () => void): void
  close(): void
  /** Bytes handed to `send` that the page has not taken yet. */
  readonly bufferedAmount: number
}
export type PortData = string | ArrayBuffer | ArrayBufferView | ArrayBufferView[]

/** How a window's page and the main process reach each other. The page's side is in `page/`. */
export type Bridge = {
  /**
   * Calls back with each port that a page opens under this name, "" by default. It closes when the page reloads or its
   * window closes.
   */
  onPort(listener: (window: AppWindow, port: Port) => void, name?: string): () => void
  /** Answers `askSync(name, value)` of the pages. A page stands still meanwhile, so answer fast. */
  answerSync(name: string, handler: (value: unknown, window: AppWindow) => unknown): () => void
}
