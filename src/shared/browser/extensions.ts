/** A browser extension as windows list it. It is either running, or only its files are available. */
export type ListedExtension = {
  id: string
  name: string
  description: string
  /** A data URL. */
  icon: string | null
  /** Whether the extension is running. */
  enabled: boolean
  version: string
  /** Whether the extension's button is shown in the browser's toolbar. */
  pinned: boolean
  /** A newer version that waits until the person agrees to its additional permissions, which have one line each. */
  update: { version: string; lines: string[] } | null
  /** Why the extension may not run, in a sentence without its full stop. */
  refusal: string | null
  /** The last answer of the extension's desktop app. */
  connection: ExtensionConnection
  /** The app on this computer without which the extension doesn't work. */
  desktopApp: ExtensionDesktopApp | null
}

/** Whether an extension's desktop app accepts this browser. Null if there is no such app, or it didn't answer. */
export type ExtensionConnection = 'connected' | 'refused' | 'no-app' | null

export type ExtensionDesktopApp = { name: string }

/** What the person is asked before an extension is added, or gets more permissions than they agreed to. */
export type ExtensionQuestion = {
  askId: string
  kind: 'add' | 'allow-more'
  name: string
  /** A data URL. */
  icon: string | null
  /** What the extension may do, in plain words and one line each. */
  lines: string[]
}

/** What windows are told about these questions: each new one, and when it has been answered, in whatever window. */
export type ExtensionQuestionNews = { type: 'asked'; question: ExtensionQuestion } | { type: 'settled'; askId: string }
