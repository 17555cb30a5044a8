/*
 * Runs the Files step hook in a real router with an in-memory history and puts its controls on
 * window.files for the tests. Screen turns the address into a step, passes it through the hook and
 * logs each new line in drawn.
 */
import {
  createMemoryHistory,
  createRootRoute,
  createRoute,
  createRouter,
  RouterProvider,
  useSearch,
  type RouterHistory,
} from '@tanstack/react-router'
import { useLayoutEffect, useMemo } from 'react'
import type { ListingView } from '../listing/contracts.ts'
import { filesStepIn, settleArrival, type FilesStep } from './steps.ts'
import { useFilesStep, type FilesWay } from './use-files-step.ts'

/** What was on screen, one line for each visible change. */
const drawn: string[] = []
/**
 * Docs/ without a selection gives 'Docs/  icons', with two spaces.
 */
const lineOf = ({ path, select = '', view }: FilesStep) => `${path} ${select} ${view}`

declare global {
  interface Window {
    files: { drawn: string[]; go: FilesWay['go']; history: RouterHistory; arrivals: number; arrivalView: ListingView }
  }
}

function Screen() {
  const search = useSearch({ strict: false })
  // The step stays the same object until the search changes, so a new arrivalView affects later
  // addresses and not the one on screen.
  const routed = useMemo(() => settleArrival(filesStepIn(search), () => window.files.arrivalView), [search])
  const { arrivals, go, step } = useFilesStep(routed)
  const line = lineOf(step)
  useLayoutEffect(() => {
    if (drawn.at(-1) !== line) drawn.push(line)
  }, [line])
  Object.assign(window.files, { arrivals, go })
  return <output>{line}</output>
}

const history = createMemoryHistory({ initialEntries: ['/files?root=~&select=2024'] })
// Must be set before the first render, since Screen reads arrivalView from it and assigns to it.
window.files = { arrivals: 0, arrivalView: 'icons', drawn, go() {}, history }
const root = createRootRoute()
const router = createRouter({
  history,
  routeTree: root.addChildren([
    createRoute({ component: Screen, getParentRoute: () => root, path: '/files' }),
    createRoute({ component: () => <p>Chat</p>, getParentRoute: () => root, path: '/chats' }),
  ]),
})

export const Tab = () => <RouterProvider router={router} />
