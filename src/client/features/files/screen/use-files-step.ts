import { useRouter } from '@tanstack/react-router'
import { useCallback, useEffect, useLayoutEffect, useReducer, useState } from 'react'
import { computer } from '../../../../shared/screens/files.ts'
import type { AppRouter } from '../../../common/tabs/routers/create-router.ts'
import {
  filesStepIn,
  leftStep,
  readdressedStep,
  nextStep,
  routedStep,
  sentStep,
  shownStepOf,
  springEnded,
  sprungStep,
  type FilesIntent,
  type FilesStep,
} from './steps.ts'

export type FilesWay = {
  step: FilesStep
  /** Increases whenever the address was changed from outside the tab: by going back or forward, or by choosing a place elsewhere. */
  arrivals: number
  /**
   * Changes the address. The new step is available to the next call at once, and is rendered without waiting for the router. Does nothing
   * once the person has left Files in this tab, so that what ends late never brings them back.
   */
  go: (intent: FilesIntent) => void
}

/** Returns the current state of a Files tab. `routed` is the step of its address (`filesStepIn`, after `settleArrival`). */
export function useFilesStep(routed: FilesStep): FilesWay {
  const router = useRouter() as unknown as AppRouter
  const [way] = useState(() => createWay(routed, router))
  const [, draw] = useReducer((drawn: number) => drawn + 1, 0)
  const { arrivals, step } = way.shownAt(routed)
  useLayoutEffect(() => way.rendered(routed), [routed, way])
  useLayoutEffect(() => way.follow(), [way])
  useEffect(() => way.keepSelection, [way])
  const go = useCallback(
    (intent: FilesIntent) => {
      way.go(intent)
      draw()
    },
    [way],
  )
  return { arrivals, go, step }
}

/**
 * While an arrow key is held down, every frame selects another row. The selection is only written to the address after it has rested for
 * this long.
 */
const SELECTION_REST_MS = 200
/** Keys that move through the rows. */
const WALKS = /^(Arrow\w+|Page\w+|Home|End|Shift)$/

/**
 * Holds what the tab shows outside of React's state. So intents that follow each other in one event each build on the one before, and a
 * render that the router started earlier still shows the latest step.
 */
function createWay(start: FilesStep, router: AppRouter) {
  let shown = shownStepOf(start)
  let isWriting = false
  let hasLeft = false

  let resting: AbortController | undefined
  let rested: ReturnType<typeof setTimeout> | undefined

  function send(step: FilesStep, write: 'push' | 'replace') {
    shown = sentStep(shown, step)
    isWriting = true
    // `navigate` changes the history synchronously.
    void router.navigate({ to: computer.path, search: step, replace: write === 'replace' })
    isWriting = false
  }

  function dropSelection() {
    resting?.abort()
    resting = undefined
    clearTimeout(rested)
  }
  function keepSelection() {
    if (!resting) return
    dropSelection()
    send(shown.step, 'replace')
  }
  function holdSelection(step: FilesStep) {
    shown = { ...shown, step }
    clearTimeout(rested)
    rested = setTimeout(keepSelection, SELECTION_REST_MS)
    if (resting) return
    resting = new AbortController()
    const listening = { capture: true, signal: resting.signal }
    // Everything else that a person does begins with one of these events, such as another step, switching tabs or closing this one.
    addEventListener(
      'keydown',
      ({ altKey, ctrlKey, key, metaKey }) => (!WALKS.test(key) || altKey || ctrlKey || metaKey) && keepSelection(),
      listening,
    )
    for (const end of ['pointerdown', 'beforeunload']) addEventListener(end, keepSelection, listening)
  }

  /** An address from outside has no layout. Add the current one, so that the person finds it again when they come back. */
  function keepLayout() {
    const isNamed = new URLSearchParams(router.history.location.search).has('view')
    if (!isNamed && shown.step.file === undefined) send(shown.step, 'replace')
  }

  function addressChanged({ action, location }: Parameters<Parameters<AppRouter['history']['subscribe']>[0]>[0]) {
    if (isWriting) return
    if (action.type === 'REPLACE' && location.state.isReaddressed) {
      shown = readdressedStep(shown, filesStepIn(router.options.parseSearch(location.search)))
      return
    }
    // Forget the selection since the router's last render, even if the router renders the same step again.
    if (resting) shown = { ...shown, routed: undefined }
    dropSelection()
    shown = leftStep(shown)
  }

  return {
    shownAt: (routed: FilesStep) => routedStep(shown, routed),
    rendered(routed: FilesStep) {
      shown = routedStep(shown, routed)
    },
    /** Must be called when the screen is mounted. Returns what to call when it is removed. */
    follow() {
      hasLeft = false
      const stop = router.history.subscribe(addressChanged)
      return () => {
        hasLeft = true
        stop()
      }
    },
    /** Writes the selection to the address at once. */
    keepSelection,
    go(intent: FilesIntent) {
      // The screen stays until the router has loaded the next one.
      if (hasLeft || router.history.location.pathname !== computer.path) return
      if (intent.type === 'endSpring') {
        keepSelection()
        if (!shown.sprungFrom) return
        const ended = springEnded(shown, intent.dropped)
        shown = ended.shown
        for (const { step, write } of ended.writes) send(step, write)
        return
      }
      const { step, write } = nextStep(shown.step, intent)
      if (write === 'none') return
      if (intent.type === 'select' && write === 'replace') return holdSelection(step)
      // The entry that the person leaves must include its selection. If it is replaced instead, the new step already has one.
      if (write === 'push') keepSelection()
      else dropSelection()
      if (intent.type === 'spring') shown = sprungStep(shown)
      if (write === 'push') keepLayout()
      send(step, write)
    },
  }
}
