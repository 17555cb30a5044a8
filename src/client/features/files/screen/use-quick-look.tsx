import { useRef, useState, type ReactNode } from 'react'
import type { ComputerPageProps, ShowInQuickLook } from '../page/contracts.ts'
import { fileTabOf } from '../menus/row-facts.ts'
import type { ListingEntry } from '../listing/contracts.ts'
import { nameOf } from '../../../../shared/host-path.ts'
import { LookPanel, lookPathOf, type LookTarget } from '../quick-look/look-panel.tsx'
import { useLookEnd } from '../quick-look/use-looked-at-page.tsx'

type QuickLook = {
  /** The panel. Render it once. */
  dialog: ReactNode
  props: Pick<ComputerPageProps, 'onQuickLook' | 'onQuickLookFollow' | 'quickLookOpen'>
}

/** Returns what Quick Look shows for a row. */
function lookTargetOf(entry: ListingEntry, hostPath: string | undefined): LookTarget | undefined {
  if (entry.kind === 'file') {
    const tab = fileTabOf(entry, hostPath)
    return tab && { kind: 'file', tab }
  }
  if (hostPath === undefined) return undefined
  const { glyphSrc, name, updatedAt } = entry
  const folder = { hostPath, name: name || nameOf(hostPath), ...(glyphSrc && { glyphSrc }), ...(updatedAt && { modifiedAt: updatedAt }) }
  return { kind: 'folder', folder }
}

/** Adds Quick Look to a list of files. Returns the panel, and the props for the list. */
export function useQuickLook({ openFile }: { openFile: (target: LookTarget) => void }): QuickLook {
  const [target, setTarget] = useState<LookTarget>()
  const element = useRef<() => Element | null>(() => null)
  const hadKeyboard = useRef<Element | null>(null)

  const endLook = useLookEnd()
  const close = () => endLook(() => setTarget(undefined))
  const show: ShowInQuickLook = (entry, hostPath, from) => {
    const next = lookTargetOf(entry, hostPath)
    const showNow = () => {
      element.current = from
      setTarget(next)
    }
    // A page that is looked at follows its file by itself.
    if (target && next && lookPathOf(next) === lookPathOf(target)) showNow()
    else endLook(showNow)
  }
  return {
    dialog: (
      <LookPanel
        from={() => element.current()}
        onClose={close}
        onClosed={() => {
          const row = element.current()
          // Return the focus to the row that the panel shows last, otherwise to the element that had it before.
          const back = row?.isConnected ? row : hadKeyboard.current
          if (back instanceof HTMLElement) back.focus({ preventScroll: true })
        }}
        onExpand={() =>
          endLook(() => {
            setTarget(undefined)
            if (target) openFile(target)
          })
        }
        target={target}
      />
    ),
    props: {
      onQuickLook(entry, hostPath, from) {
        const asked = lookTargetOf(entry, hostPath)
        if (target && asked && lookPathOf(asked) === lookPathOf(target)) return close()
        hadKeyboard.current = document.activeElement
        show(entry, hostPath, from)
      },
      onQuickLookFollow: show,
      quickLookOpen: target !== undefined,
    },
  }
}
