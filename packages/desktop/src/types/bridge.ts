import type { AppWindow } from './windows.ts'

/** The main process's end of a page's socket. It has a socket's interface, so that a procedure handler can use it. */
export type Port = {
  send(data: string | ArrayBufferLike | ArrayBufferView): void
  addEventListener(name: 'message', listener: (event: { data: PortData }) => void): void
  addEventListener(name: 'close', listener: () => void): void
  close(): void
  /** How many bytes passed to `send` the page hasn't taken yet. */
  readonly bufferedAmount: number
}
export type PortData = string | ArrayBuffer | ArrayBufferView | ArrayBufferView[]

/** Connects a window's page with the main process. The page's side is in `page/`. */
export type Bridge = {
  /**
   * Calls `listener` with each port that a page opens under this name, "" by default. A port closes when the page reloads or its window
   * closes.
   */
  onPort(listener: (window: AppWindow, port: Port) => void, name?: string): () => void
  /** Answers `askSync(name, value)` of the pages. The page is blocked meanwhile, so answer fast. */
  answerSync(name: string, handler: (value: unknown, window: AppWindow) => unknown): () => void
}
