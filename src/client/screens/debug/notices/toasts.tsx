/*
 * Draws the example toasts of the notices page: one row per state, with a label, a note and a
 * button that fires the notice through the app's own functions. Ids, labels and order come from
 * `noticesStatesOn('toasts')`, while the notes and calls come from a table with the same ids, and
 * the two are joined while rendering. Nothing is sent until a button is pressed, and the component
 * itself keeps no state.
 */
import { tellMerged } from '../../../features/documents/viewers/states/tell-merged.ts'
import { tellUnsaved } from '../../../features/documents/viewers/states/tell-unsaved.ts'
import { askForModel, showSendFailure } from '../../../features/chat/transcript/sending/send-failure.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { showError, toast } from '../../../kit/ui/toast/index.ts'
import { DebugState } from '../debug-state.tsx'
import { Lead } from '../lead.tsx'
import { noticesStatesOn, type TOASTS } from './notices-states.ts'

type ToastExample = { note: string; show: () => void }

/**
 * In milliseconds, so the pretend work lasts 3 seconds.
 */
const WORK_MS = 3000

/**
 * The keys are those of `TOASTS`, so a toast added there does not compile until it has an example
 * here.
 */
const EXAMPLES: Readonly<Record<keyof typeof TOASTS, ToastExample>> = {
  'message-not-sent': {
    note: 'The words are back in the reply box.',
    show: () => showSendFailure(new Error('The connection was lost'), 'It’s back in the reply box.'),
  },
  'no-model-chosen': { note: 'With the button that leads on.', show: () => askForModel('send', () => {}) },
  'edits-merged': { note: 'The person and the agent wrote in the same place.', show: tellMerged },
  'changes-not-saved': {
    note: 'With the reason that the system gave.',
    show: () => tellUnsaved('plan.md', 'error', "ENOENT: no such file or directory, open 'plan.md'"),
  },
  'nothing-copied': {
    note: 'In developer mode, with the words of its cause.',
    // `void` drops what the call returns, so the click handler gets nothing back.
    show: () => void showError('Couldn’t copy the text', { cause: new Error('The clipboard is held by another program') }),
  },
  'taken-back': {
    note: 'Can be undone for as long as it stands.',
    show: () => void toast('Hidden from the start page', { description: 'coaches.example', action: { label: 'Undo' } }),
  },
  'long-work': {
    note: 'Stands until the work is over.',
    show: () =>
      toast.work({
        running: 'Moving 40 files',
        done: 'Moved 40 files',
        failed: 'Couldn’t move the files',
        // The promise only ever resolves, after `WORK_MS`, so this example ends with the `done`
        // words.
        run: () => new Promise((resolve) => setTimeout(resolve, WORK_MS)),
      }),
  },
}

export const Toasts = () => (
  <>
    <Lead>Toasts appear in the bottom-left corner. Each button here shows one the app really sends.</Lead>
    <div className="grid gap-3">
      {noticesStatesOn('toasts').map(({ id, label }) => {
        // The cast vouches that the id is a key of `EXAMPLES`. An id without an entry would throw
        // here, as `undefined` cannot be destructured.
        const { note, show } = EXAMPLES[id as keyof typeof EXAMPLES]
        return (
          <DebugState className="max-w-2xl" id={id} key={id}>
            <div className="flex items-center gap-4 rounded-xl border border-border px-4 py-2.5">
              <div className="min-w-0 flex-1">
                <h2 className="font-medium">{label}</h2>
                <p className="text-xs text-muted-foreground">{note}</p>
              </div>
              <Button aria-label={`Show: ${label}`} onClick={show} size="sm" type="button" variant="outline">
                Show
              </Button>
            </div>
          </DebugState>
        )
      })}
    </div>
  </>
)
