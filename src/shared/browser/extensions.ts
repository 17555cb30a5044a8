/** A browser extension as windows list it: one that runs, or one whose files lie ready. */
export type ListedExtension = {
  id: string
  name: string
  description: string
  /** A data address. */
  icon: string | null
  /** Whether it runs. */
  enabled: boolean
  version: string
  /** Its button stands in the row of the browser. */
  pinned: boolean
  /** A newer version that waits until the person agrees to what it adds, one line each. */
  update: { version: string; lines: string[] } | null
  /** What its desktop app answered last. */
  connection: ExtensionConnection
  /** The app on this computer without which it does not work. */
  desktopApp: ExtensionDesktopApp | null
}

/** Whether the desktop app of an extension takes this browser; null where there is none to ask, or it said nothing. */
export type ExtensionConnection = 'connected' | 'refused' | 'no-app' | null

export type ExtensionDesktopApp = { name: string }

/** What the person is asked before an extension is added, or gets more than they agreed to. */
export type ExtensionQuestion = {
  askId: string
  kind: 'add' | 'allow-more'
  name: string
  /** A data address. */
  icon: string | null
  /** What the extension may do, one line each, in a person's words. */
  lines: string[]
}

/** What windows hear of the questions: each one, and that it is settled, wherever it was answered. */
export type ExtensionQuestionNews = { type: 'asked'; question: ExtensionQuestion } | { type: 'settled'; askId: string }
