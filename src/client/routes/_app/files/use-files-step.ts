import { useRouter } from '@tanstack/react-router'
import { useCallback, useEffect, useLayoutEffect, useReducer, useState } from 'react'
import { computer } from '../../../../shared/screens/files.ts'
import type { AppRouter } from '../../../router/create-router.ts'
import {
  leftStep,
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
  /** What is to be on screen. */
  step: FilesStep
  /** Goes up each time the address was changed from outside the tab: back, forward, a place chosen elsewhere. */
  arrivals: number
  /** Writes the address. The step is there at once for the next call, and drawn without waiting for the router. */
  go: (intent: FilesIntent) => void
}

/** Where a Files tab stands, from the step of its address (`filesStepIn`, settled). */
export function useFilesStep(routed: FilesStep): FilesWay {
  const router = useRouter() as unknown as AppRouter
  const [way] = useState(() => createWay(routed, router))
  const [, draw] = useReducer((drawn: number) => drawn + 1, 0)
  const { arrivals, step } = way.shownAt(routed)
  useLayoutEffect(() => way.rendered(routed), [routed, way])
  useLayoutEffect(() => router.history.subscribe(way.addressChanged), [router, way])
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

/** A held arrow selects a row with every frame: what the tab keeps of them is written once it rests for as long. */
const SELECTION_REST_MS = 200
/** Keys that go on through the rows. */
const WALKS = /^(Arrow\w+|Page\w+|Home|End|Shift)$/

/**
 * What the tab shows, kept apart from React's state: intents that follow each other in one event each begin at the step that the one
 * before made, and a drawing that the router began earlier still shows the newest.
 */
function createWay(start: FilesStep, router: AppRouter) {
  let shown = shownStepOf(start)
  let isWriting = false

  let resting: AbortController | undefined
  let rested: ReturnType<typeof setTimeout> | undefined

  function send(step: FilesStep, write: 'push' | 'replace') {
    shown = sentStep(shown, step)
    isWriting = true
    // The history changes within the call.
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
    // Whatever a person does next begins with one of these: a step, another tab, closing this one.
    addEventListener(
      'keydown',
      ({ altKey, ctrlKey, key, metaKey }) => (!WALKS.test(key) || altKey || ctrlKey || metaKey) && keepSelection(),
      listening,
    )
    for (const end of ['pointerdown', 'beforeunload']) addEventListener(end, keepSelection, listening)
  }

  /** An address made elsewhere names no layout: who comes back to it is to find the one in which it was left. */
  function keepLayout() {
    const isNamed = new URLSearchParams(router.history.location.search).has('view')
    if (!isNamed && shown.step.file === undefined) send(shown.step, 'replace')
  }

  return {
    shownAt: (routed: FilesStep) => routedStep(shown, routed),
    rendered(routed: FilesStep) {
      shown = routedStep(shown, routed)
    },
    addressChanged: () => {
      if (isWriting) return
      // What was selected since the router's last drawing is no longer to be shown, even if that comes again.
      if (resting) shown = { ...shown, routed: undefined }
      dropSelection()
      shown = leftStep(shown)
    },
    /** Writes at once what is selected. */
    keepSelection,
    go(intent: FilesIntent) {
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
      // The entry that is left shows what was selected there; one that is written anew has it in the step.
      if (write === 'push') keepSelection()
      else dropSelection()
      if (intent.type === 'spring') shown = sprungStep(shown)
      if (write === 'push') keepLayout()
      send(step, write)
    },
  }
}
