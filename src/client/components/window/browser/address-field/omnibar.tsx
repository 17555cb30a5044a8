/*
 * Draws a tab's address field and turns what is written there into a visit, a search or an opened
 * file or folder. Each render takes the typed words from the reducer's state, gathers sources for
 * them and has rowsFor make the rows on offer. Keys go through keyStep, which decides whether to
 * change the state, run a row, look for a path or leave. Leaving blurs the input, and the blur
 * handler also drops the running path look and the held rows. While nobody edits, a resting field
 * hides its input and shows the children instead.
 */
import { useContext, useEffect, useId, useReducer, useRef, useState, type KeyboardEvent, type MouseEvent, type ReactNode } from 'react'
import { fileUrlOf } from '@tesselwick/shared/file-urls.ts'
import { isWebSearch } from '../../../../../shared/browser/web-search.ts'
import { isMacOS } from '../../../../../shared/os-conventions.ts'
import { appHref, fileHref } from '../../../../../shared/screen-routes.ts'
import { useIsActiveTab } from '../../../../hooks/active-tab.ts'
import { noteTypedPage } from '../../../../hooks/use-browser-history.ts'
import { useElement } from '../../../../hooks/use-element.ts'
import { cn } from '../../../../lib/cn.ts'
import { isTypingTarget } from '../../../../lib/is-typing-target.ts'
import { locateTypedPath, missedPathNotice, typedPathHere } from '../../../../lib/typed-path/locate-typed-path.ts'
import type { TypedPath } from '../../../../lib/typed-path/typed-path.ts'
import { WindowContext } from '../../context.ts'
import { focusScreenHome } from '../../keyboard-home/screen-home.ts'
import type { TabLocation } from '../../tab-surface.ts'
import { keyStep } from './field-keys.ts'
import { fieldAtRest, omnibarField, typedIn } from './field-state.ts'
import { locationMark, SectionMark } from './location-marks.tsx'
import { folderHrefFrom, locationText } from './location-words.ts'
import { createPathLooks, type PathLook } from './look-for-path.ts'
import { OfferedList } from './offered-list.tsx'
import { missedRows, rowsFor, type FieldOpeners, type OfferedRows, type OmnibarRow } from './rows.tsx'
import { useRowSources } from './use-row-sources.ts'

/** Where the places of this computer open: at their addresses in the window, or by a way that the tab has of its own. */
type Places = { onVisit: (href: string) => void; onTypedPath?: undefined } | { onTypedPath: (words: string) => void; onVisit?: undefined }

/**
 * Through Places, exactly one of onVisit and onTypedPath is given, so a test of onTypedPath is
 * enough to know that onVisit can be called.
 */
type OmnibarProps = Places & {
  /** What the field says while nobody writes in it. */
  children?: ReactNode
  className?: string
  /** Stands at the field's end. */
  end?: ReactNode
  location: TabLocation
  /** Takes the keyboard from the field; else the screen's home does. */
  onLeave?: () => void
  /** Takes the tab to a page of the web. */
  onSite: (url: string) => void
  /** Where the tab stands in Files. */
  root?: string
  /** Stands at the field's beginning. */
  start?: ReactNode
}

/**
 * One shared empty offer for a field that nobody edits: without rows the list stays closed, and
 * there is no completion to draw.
 */
const NOTHING: OfferedRows = { rows: [], completion: '' }

/** Says where a tab is, and takes where to go: an address, a path, or words to search for. */
export function Omnibar(props: OmnibarProps) {
  const { children, className, end, location, onLeave, onSite, onTypedPath, onVisit, root, start } = props
  const place = locationText(location)
  // A new tab, or a page without any text for its address, has nothing to show at rest. Its input
  // then stays visible and is marked as the keyboard's home.
  const rests = location.kind !== 'newTab' && !(location.kind === 'page' && !place)
  // The place is only the starting value here. Later moves of the tab reach the state with the
  // focus and blur events, so until then state.place can differ from place.
  const [state, dispatch] = useReducer(omnibarField, place, fieldAtRest)
  const { canComplete, highlight, isEditing, query } = state
  const input = useRef<HTMLInputElement>(null)
  const [field, fieldRef] = useElement()
  const listId = useId()
  useKeyboardWhenBlank(input, !rests)

  const leave = () => input.current?.blur()
  // Hides the global window within this component. Without a context there is no openScreen, and
  // openApp does nothing unless onVisit is given.
  const window = useContext(WindowContext)
  const open: FieldOpeners = {
    openApp: (slug) => (onVisit ?? window?.openScreen)?.(appHref(slug)),
    openFile: (path) => (onTypedPath ? onTypedPath(fileUrlOf(path)) : onVisit(fileHref(path))),
    openFolder: (path) => (onTypedPath ? onTypedPath(fileUrlOf(path)) : onVisit(folderHrefFrom(root, path))),
    openSite(url) {
      // Searches are kept out of the typed pages; only other addresses are noted.
      if (!isWebSearch(url)) noteTypedPage(url)
      onSite(url)
    },
  }
  const [look, tellLook] = useState<PathLook>()
  // Created once, because the words being looked for live in its closure. A new one at each render
  // would start the same look twice, and forget would no longer reach the look that is running.
  const [looks] = useState(() => createPathLooks({ locate: locateTypedPath, tell: tellLook }))
  // The blur comes first, so its handler has cleaned up before the tab moves. onLeave comes last
  // and has the final say on where the keyboard goes.
  const finish = (run: () => void) => {
    leave()
    run()
    onLeave?.()
  }
  // A tab with its own way gets the words as typed, without a look. Otherwise the field stays open
  // during the look and closes only once something is found, so a miss can be told in the list.
  function openPath(path: TypedPath) {
    if (onTypedPath) return finish(() => onTypedPath(path.typed))
    // First among the rows, and picked, it says how the look goes.
    dispatch({ type: 'revert' })
    const openFile = (hostPath: string) => finish(() => open.openFile(hostPath))
    const openFolder = (hostPath: string) => finish(() => open.openFolder(hostPath))
    void looks.look(path, { openFile, openFolder })
  }

  const typed = isEditing ? typedIn(state) : ''
  const path = typedPathHere(typed)
  // An older look stays in the state but counts only while its words are still the typed ones.
  // After a miss for ~/a, typing on to ~/ab makes this undefined, and the usual rows return.
  const told = look && path?.typed === look.typed ? look : undefined
  const sources = useRowSources({
    canComplete,
    isEditing,
    location,
    typed,
    ...(path && {
      path: { path, open: () => openPath(path), ...(told && !told.missed && { name: `Looking for “${path.shown}”…` }) },
    }),
  })
  // A miss replaces the usual rows with those for the missed path.
  const found = told?.missed ? missedRows(told.missed, typed, open) : isEditing ? rowsFor(sources, open) : NOTHING
  // What is being picked from holds still.
  const [held, setHeld] = useState<OfferedRows>()
  // Row 0 follows the live sources. From row 1 on the held rows are shown, so an answer that
  // arrives late can't put another row under the highlight just before Enter.
  const { completion, rows } = highlight > 0 && held ? held : found
  // The completion belongs to the first row; with another row picked, the grey text would promise
  // something that Enter doesn't open.
  const shownCompletion = highlight === 0 ? completion : ''

  // A row with leavesItself decides on its own when the field is left; openPath, for one, has to
  // keep it open while it looks.
  const run = (row: OmnibarRow) => (row.leavesItself ? row.run() : finish(row.run))

  function onKeyDown(event: KeyboardEvent<HTMLInputElement>) {
    // While an input method composes, Enter and the arrows belong to it. Combinations with Ctrl,
    // Meta or Alt are left to the browser and the window.
    if (event.nativeEvent.isComposing || event.ctrlKey || event.metaKey || event.altKey) return
    // An Escape here closes nothing of the window's.
    if (event.key === 'Escape') event.stopPropagation()
    const now = { completion: shownCompletion, highlight, isPath: isTypedPath, query, rests, rows, typed }
    const step = keyStep(event.key, event.shiftKey, now)
    if (!step) return
    event.preventDefault()
    switch (step.type) {
      case 'change':
        // Keeps the rows now on screen before the highlight moves. If they are held already, the
        // same ones are kept again.
        if (step.event.type === 'highlight') setHeld({ completion, rows })
        return dispatch(step.event)
      case 'run':
        return run(step.row)
      case 'openPath':
        // The assertion relies on keyStep giving this step only for words that isPath accepts; for
        // others typedPathHere returns undefined.
        return openPath(typedPathHere(step.words)!)
      case 'leave':
        leave()
        return onLeave ? onLeave() : focusScreenHome({ leaving: false })
      case 'nothing':
    }
  }

  return (
    <div
      className={cn(
        'relative flex h-7 min-w-0 flex-1 items-center rounded-sm text-sm has-[input:focus]:bg-secondary has-[input:focus-visible]:outline-3 has-[input:focus-visible]:outline-ring/50',
        !rests && 'bg-secondary',
        className,
      )}
      onMouseDown={(event) => {
        // Without preventDefault the press would take the focus away from the input again, as its
        // target can't hold it.
        if (!meansField(event, input.current)) return
        event.preventDefault()
        input.current?.focus({ preventScroll: true })
      }}
      ref={fieldRef}
    >
      {location.kind === 'newTab' && <span className="pl-2 text-muted-foreground [&_svg]:size-3.5">{locationMark(location)}</span>}
      {location.kind === 'app' && <SectionMark place="apps" />}
      {start}
      <div className="relative flex h-full min-w-0 flex-1 items-center">
        <input
          aria-activedescendant={rows.length ? `${listId}-${highlight}` : undefined}
          aria-autocomplete="both"
          aria-controls={rows.length ? listId : undefined}
          aria-expanded={rows.length > 0}
          aria-label="Address"
          autoComplete="off"
          className={cn(
            'absolute inset-0 w-full bg-transparent px-2 outline-none placeholder:text-muted-foreground',
            !isEditing && rests && 'opacity-0',
          )}
          data-keyboard-home={rests ? undefined : ''}
          onBlur={({ currentTarget }) => {
            // A path found after the blur must not open any more, since the person has turned to
            // something else.
            looks.forget()
            setHeld(undefined)
            // The keyboard comes back here with the window, to what was typed.
            dispatch({ type: 'blur', ...(document.activeElement !== currentTarget && { place }) })
          }}
          onChange={({ nativeEvent, target }) => {
            // Completion is allowed only for text inserted at the end. Backspace reports
            // deleteContentBackward, which doesn't start with insert, so what was just deleted
            // isn't offered again at once.
            const isAtEnd = target.selectionStart === target.value.length
            const isWriting = (nativeEvent as InputEvent).inputType?.startsWith('insert') ?? false
            dispatch({ type: 'input', query: target.value, canComplete: isAtEnd && isWriting })
          }}
          onFocus={({ currentTarget }) => {
            // A query that differs from the state's place was kept while the window was away. It
            // is then neither replaced nor selected, so writing goes on where it stopped.
            // Otherwise the current place is taken and selected, and the first key replaces it.
            const isBack = query !== state.place
            dispatch({ type: 'focus', ...(!isBack && { place }) })
            if (!isBack) currentTarget.select()
          }}
          onKeyDown={onKeyDown}
          placeholder="Search or enter an address"
          ref={input}
          role="combobox"
          spellCheck={false}
          value={isEditing || query !== state.place ? query : place}
        />
        {shownCompletion && (
          <span aria-hidden className="pointer-events-none absolute inset-x-2 overflow-hidden whitespace-pre">
            <span className="invisible">{query}</span>
            <span className="text-muted-foreground">{shownCompletion}</span>
          </span>
        )}
        {rests && <div className={cn('relative flex min-w-0 flex-1 items-center', isEditing && 'invisible')}>{children}</div>}
      </div>
      {end}
      {isEditing && rows.length > 0 && field && (
        <OfferedList
          anchor={field}
          highlight={highlight}
          id={listId}
          notice={told?.missed && missedPathNotice(told.missed)}
          onHighlight={(index) => {
            // The pointer holds the rows just as the arrow keys do.
            setHeld({ completion, rows })
            dispatch({ type: 'highlight', index })
          }}
          onRun={run}
          rows={rows}
        />
      )}
    </div>
  )
}

const isTypedPath = (words: string) => typedPathHere(words) !== undefined

/** Whether a press beside the text means the field, and not something that stands in it. */
function meansField({ button, ctrlKey, currentTarget, target }: MouseEvent, input: HTMLInputElement | null): boolean {
  // On macOS a press with Ctrl is a secondary click. A press on the input itself needs no help,
  // and preventing its default would stop the caret from being placed.
  if (button !== 0 || (ctrlKey && isMacOS()) || target === input) return false
  // What hangs over the page, such as a menu of one of the parts, is no part of the field.
  return target instanceof Element && currentTarget.contains(target) && !target.closest('button, [draggable=true]')
}

/** A tab that is nowhere yet waits for its address, unless the person writes elsewhere. */
function useKeyboardWhenBlank(input: { readonly current: HTMLInputElement | null }, isBlank: boolean): void {
  // Runs again when the tab comes to the front or turns blank, not only when it is first drawn.
  const isUp = useIsActiveTab()
  useEffect(() => {
    if (isBlank && isUp && !isTypingTarget(document.activeElement)) input.current?.focus({ preventScroll: true })
  }, [input, isBlank, isUp])
}
