/*
 * Renders surfaces that write down each call they get, and puts functions on the global object
 * that run a find command and return what was written.
 */
import { useRef, useState } from 'react'
import { findAgainForKeyboard, findTargetForKeyboard, openFindForKeyboard, useFindTarget } from './find-target.ts'

const heard: string[] = []
Object.assign(globalThis, {
  // What was heard before the command comes first in the result, so a call that nobody asked for
  // shows up too.
  find: () =>
    heard
      .splice(0)
      .concat(openFindForKeyboard() ? heard.splice(0) : ['nothing'])
      .join(),
  again: () =>
    heard
      .splice(0)
      .concat(findAgainForKeyboard(false) ? heard.splice(0) : ['nothing'])
      .join(),
  findTargetForKeyboard,
})

/**
 * Without `steps` no `findAgain` is passed, and the hook then opens the search instead.
 */
function Surface({ children, enabled, name, steps }: { children?: React.ReactNode; enabled?: boolean; name: string; steps?: boolean }) {
  const anchor = useRef<HTMLInputElement>(null)
  useFindTarget({
    anchor,
    enabled,
    openFind: () => heard.push(name),
    ...(steps && { findAgain: (isForward: boolean) => heard.push(`${name} ${isForward ? 'on' : 'back'}`) }),
  })
  return (
    <div data-find-surface="">
      <input aria-label={name} ref={anchor} />
      {children}
    </div>
  )
}

export function Surfaces() {
  // Covering turns the registration of "page" off, although it stays mounted.
  const [isCovered, setCovered] = useState(false)
  return (
    <>
      <input aria-label="Bar" />
      <Surface name="chat" steps>
        <Surface name="document" />
      </Surface>
      <Surface enabled={!isCovered} name="page" />
      <button onClick={() => setCovered(true)} type="button">
        Cover
      </button>
      <div role="dialog">
        <input aria-label="Dialog" />
      </div>
    </>
  )
}
