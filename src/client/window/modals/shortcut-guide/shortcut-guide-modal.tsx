import { useAtom, useStore } from 'jotai'
import { Search } from 'lucide-react'
import { type RefObject, useEffect, useMemo, useRef, useState } from 'react'
import { currentOs } from '../../../../shared/os-conventions.ts'
import { shortcutGuideModalAtom } from '../../../common/modals/shortcut-guide-modal.ts'
import { useDeferredModalState } from '../../../kit/hooks/use-deferred-modal-state.ts'
import { useDeveloperMode } from '../../../common/base/use-developer-mode.ts'
import { useModalBack } from '../../../kit/hooks/use-hold-window.ts'
import { formatAccelerator } from '../../../kit/tools/format-accelerator.ts'
import { DialogCloseButton } from '../../../kit/ui/dialog-close-button.tsx'
import { Dialog, DialogBody, DialogContent, DialogHeader, DialogTitle } from '../../../kit/ui/dialog.tsx'
import { FuzzyHighlight } from '../../../kit/ui/fuzzy-highlight.tsx'
import { useWindowCommand } from '../../../common/base/rpc/command-stream.ts'
import { matchShortcuts, shortcutEntries, type ShortcutMatch } from './match-shortcuts.ts'
import { SHORTCUT_GUIDE } from '../../../../shared/shortcuts.ts'
import { isTypingTarget } from '../../../kit/tools/is-typing-target.ts'
import { isWindowHeld } from '../../../common/tabs/held-by-modal.ts'

/** A searchable list of all of the window's shortcuts. Opened with "?" or from the Help menu. */
export function ShortcutGuideModal() {
  const [state, setState] = useAtom(shortcutGuideModalAtom)
  useShortcutGuideHotkey()
  useWindowCommand('shortcutGuide', () => setState({ isOpen: true }))
  const { content, onExitComplete, openKey } = useDeferredModalState(state)
  const field = useRef<HTMLInputElement>(null)
  const close = () => setState(null)
  useModalBack(close, state !== null)
  return (
    <Dialog onOpenChange={(isOpen) => !isOpen && close()} open={state !== null}>
      {content && (
        <DialogContent
          aria-describedby={undefined}
          className="gap-3"
          initialFocus={field}
          maxHeight="40rem"
          maxWidth="30rem"
          onExitComplete={onExitComplete}
        >
          <Guide field={field} key={openKey} />
          <DialogCloseButton />
        </DialogContent>
      )}
    </Dialog>
  )
}

function Guide({ field }: { field: RefObject<HTMLInputElement | null> }) {
  const [query, setQuery] = useState('')
  const isDeveloperMode = useDeveloperMode()
  const entries = useMemo(() => shortcutEntries(currentOs(), isDeveloperMode), [isDeveloperMode])
  const groups = useMemo(() => Map.groupBy(matchShortcuts(entries, query), ({ entry }) => entry.group), [entries, query])
  return (
    <>
      <DialogHeader className="text-left">
        <DialogTitle>Keyboard shortcuts</DialogTitle>
      </DialogHeader>
      <div className="flex h-8 shrink-0 items-center gap-2 rounded-md bg-field px-2.5 inset-ring inset-ring-input has-[input:focus-visible]:outline-3 has-[input:focus-visible]:outline-ring/50">
        <Search className="shrink-0 text-muted-foreground" size={14} />
        <input
          aria-label="Search shortcuts"
          className="h-full w-0 min-w-0 flex-1 bg-transparent text-sm outline-none placeholder:text-muted-foreground"
          onChange={({ target }) => setQuery(target.value)}
          placeholder="Search shortcuts"
          ref={field}
          spellCheck={false}
          value={query}
        />
      </div>
      <DialogBody className="grid h-[27rem] shrink content-start gap-5 text-sm">
        {Array.from(groups, ([group, matches]) => (
          <section aria-label={group} key={group}>
            <h3 className="mb-1 text-xs font-medium text-muted-foreground">{group}</h3>
            {matches.map((match) => (
              <ShortcutRow key={match.entry.label + match.entry.accelerator} match={match} />
            ))}
          </section>
        ))}
        {groups.size === 0 && <p className="text-muted-foreground">No shortcut matches</p>}
      </DialogBody>
    </>
  )
}

const ShortcutRow = ({ match: { entry, labelRanges } }: { match: ShortcutMatch }) => (
  <div className="flex min-h-7 items-center gap-3">
    <span className="min-w-0 flex-1 truncate text-soft-foreground">
      <FuzzyHighlight ranges={labelRanges ?? undefined} text={entry.label} />
    </span>
    <span className="flex shrink-0 gap-1">
      {formatAccelerator(entry.accelerator).map((key) => (
        <kbd className="grid h-5 min-w-5 place-items-center rounded-xs bg-muted px-1.5 font-sans text-xs text-soft-foreground" key={key}>
          {key}
        </kbd>
      ))}
    </span>
  </div>
)

/** Opens the guide with its key, unless the person is typing or a dialog is open. */
function useShortcutGuideHotkey(): void {
  const store = useStore()
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== SHORTCUT_GUIDE.accelerator || event.altKey || event.ctrlKey || event.metaKey || event.defaultPrevented) return
      if (isTypingTarget(event.target) || isWindowHeld(store)) return
      event.preventDefault()
      store.set(shortcutGuideModalAtom, { isOpen: true })
    }
    addEventListener('keydown', onKeyDown)
    return () => removeEventListener('keydown', onKeyDown)
  }, [store])
}
