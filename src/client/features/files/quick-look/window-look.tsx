/*
 * Joins the shared preview target to the panel that draws it. Closing and expanding both go
 * through `useLookEnd`, so the target stays set if the person chooses to keep a live page.
 */
import { useAtom, useAtomValue } from 'jotai'
import { useContext } from 'react'
import { fileHref, folderHref } from '../../../../shared/screen-routes.ts'
import { WindowContext } from '../../../common/tabs/context.ts'
import { lookAtAtom, lookedFromAtom } from './look-at.ts'
import { LookPanel, lookPathOf } from './look-panel.tsx'
import { useLookEnd } from './use-looked-at-page.tsx'

/** The window's preview panel. */
export function WindowLook() {
  const [target, setTarget] = useAtom(lookAtAtom)
  const from = useAtomValue(lookedFromAtom)
  const window = useContext(WindowContext)
  const endLook = useLookEnd()
  return (
    <LookPanel
      from={() => from}
      onClose={() => endLook(() => setTarget(undefined))}
      onExpand={() =>
        endLook(() => {
          setTarget(undefined)
          // `target` is the value from this render, so it can still be read after the atom is
          // cleared.
          if (!target) return
          const path = lookPathOf(target)
          window?.openScreen(target.kind === 'folder' ? folderHref(path) : fileHref(path), { ownTab: true })
        })
      }
      target={target}
    />
  )
}
