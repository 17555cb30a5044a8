/*
 * Shows drawn alerts beside a record of their answers. The button asks two questions in one click,
 * so that the second has to wait for the first, and the output lists each message with its answer
 * in the order they were given.
 */
import { useState } from 'react'
import type { ShownAlert } from '../../../shared/window-commands.ts'
import { useDrawnAlert } from './drawn-alert.tsx'

const quit: ShownAlert = {
  message: 'Quit while work is going on?',
  detail: 'Two chats are at work.\n\nThey stop.',
  buttons: ['Cancel', 'Quit'],
  defaultButton: 'Cancel',
  dismissedAs: 'Cancel',
}

export function Asked() {
  const alert = useDrawnAlert()
  const [answers, setAnswers] = useState<string[]>([])
  const ask = (message: string, checkbox?: string, isFromPage?: boolean) =>
    void alert
      .show({ ...quit, message, isFromPage, ...(checkbox && { checkbox }) })
      .then((answer) =>
        setAnswers((before) => [...before, `${message} ${typeof answer === 'string' ? answer : Object.values(answer).join()}`]),
      )
  // Lets browser tests ask with their own message, checkbox or origin.
  Object.assign(window, { ask })
  return (
    <>
      <button
        onClick={() => {
          ask('First?')
          ask('Second?')
        }}
        type="button"
      >
        Ask
      </button>
      <output>{answers.join(', ')}</output>
      {alert.drawn}
    </>
  )
}
