/*
 * Supplies the lines shown while an attempt waits for the browser. Grok's is a function because it
 * changes once there is a code to enter, while the other two are fixed.
 */
import type { ReactNode } from 'react'

/** Shows xAI's code. A click selects all of it. */
export const grokWaitingLine = (userCode: string | undefined): ReactNode =>
  userCode === undefined ? (
    'Finish signing in with Grok in your browser'
  ) : (
    <>
      Enter <code className="font-mono font-medium text-foreground select-all">{userCode}</code> on the page that opened in your browser
    </>
  )

export const CHATGPT_WAITING_LINE = 'Finish signing in with ChatGPT in your browser'
export const TESSELWICK_WAITING_LINE = 'Finish signing in with Google in your browser'
