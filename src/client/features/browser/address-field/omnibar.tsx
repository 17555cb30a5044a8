import { useContext, useEffect, useId, useReducer, useRef, useState, type KeyboardEvent, type MouseEvent, type ReactNode } from 'react'
import { fileUrlOf } from '@tesselwick/shared/file-urls.ts'
import { isWebSearch } from '../../../../shared/browser/web-search.ts'
import { isMacOS } from '../../../../shared/os-conventions.ts'
import { appHref, fileHref } from '../../../../shared/screen-routes.ts'
import { useIsActiveTab } from '../../../kit/hooks/active-tab.ts'
import { openSearch } from '../../../common/modals/search-modal.ts'
import { noteTypedPage } from '../../../common/pages/use-browser-history.ts'
import { useElement } from '../../../kit/hooks/use-element.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { isTypingTarget } from '../../../kit/tools/is-typing-target.ts'
import { resolveUrlOrSearch } from '../../../common/links/resolve-url-or-search.ts'
import { locateToOpen, missedPathNotice, typedPathHere } from '../../../common/files/typed-path/locate-typed-path.ts'
import { writeOnInText } from '../../../common/files/live/write-once-open.ts'
import type { TypedPath } from '../../../common/files/typed-path/typed-path.ts'
import { WindowContext } from '../../../common/tabs/context.ts'
import { focusScreenHome, writeOnIn } from '../../../kit/keyboard-focus/screen-home.ts'
import type { TabLocation } from '../../../common/tabs/tab-surface.ts'
import { keyStep } from './field-keys.ts'
import { fieldAtRest, omnibarField, typedTextIn } from './field-state.ts'
import { locationMark, SectionMark } from './location-marks.tsx'
import { folderHrefFrom, locationText } from './location-words.ts'
import { createPathLooks, type PathLook } from './look-for-path.ts'
import { OfferedList } from './offered-list.tsx'
import { missedRows, addressRows, type FieldOpeners, type OfferedRows, type OmnibarRow } from './rows.tsx'
import { useRowSources } from './use-row-sources.ts'

/** How places on this computer are opened: at their address in the window, or in a way of the tab's own. */
type Places = { onVisit: (href: string) => void; onTypedPath?: undefined } | { onTypedPath: (words: string) => void; onVisit?: undefined }

type OmnibarProps = Places & {
  /** Shown in the field while it isn't being edited. */
  children?: ReactNode
  className?: string
  end?: ReactNode
  location: TabLocation
  /** Another page has opened this one. It may have no address yet, but doesn't wait for the person to enter one. */
  isOpened?: boolean
  /** In an empty tab, the focus begins in the field, unless the screen below has a field of its own for that. */
  isKeyboardHome?: boolean
  /** Moves the focus out of the field. By default, it goes to where the screen normally has it. */
  onLeave?: () => void
  /** Opens a web page in the tab. */
  onSite: (url: string) => void
  /** The folder at which the tab was opened in Files. */
  root?: string
  start?: ReactNode
}

const NOTHING: OfferedRows = { rows: [], completion: '' }

/** The address field. It shows what the tab shows, and accepts an address, a path or words to search for. */
export function Omnibar(props: OmnibarProps) {
  const {
    children,
    className,
    end,
    isKeyboardHome = true,
    isOpened = false,
    location,
    onLeave,
    onSite,
    onTypedPath,
    onVisit,
    root,
    start,
  } = props
  const place = locationText(location)
  const rests = location.kind !== 'newTab' && !(location.kind === 'page' && !place && !isOpened)
  const isHome = !rests && isKeyboardHome
  const [state, dispatch] = useReducer(omnibarField, place, fieldAtRest)
  const { canComplete, highlight, isEditing, query } = state
  const input = useRef<HTMLInputElement>(null)
  /** The text in which the person was writing before. */
  const cameFrom = useRef<HTMLElement>(undefined)
  const [field, fieldRef] = useElement()
  const listId = useId()
  useKeyboardWhenBlank(input, isHome)

  const leave = () => input.current?.blur()
  const window = useContext(WindowContext)
  const open: FieldOpeners = {
    openApp: (slug) => (onVisit ?? window?.openScreen)?.(appHref(slug)),
    openFile: (path) => (onTypedPath ? onTypedPath(fileUrlOf(path)) : onVisit(fileHref(path))),
    openFolder: (path) => (onTypedPath ? onTypedPath(fileUrlOf(path)) : onVisit(folderHrefFrom(root, path))),
    openSearch,
    openSite(url) {
      if (!isWebSearch(url)) noteTypedPage(url, { isSchemeGuessed: url === resolveUrlOrSearch(query) && url !== query.trim() })
      onSite(url)
    },
  }
  const [look, tellLook] = useState<PathLook>()
  const [looks] = useState(() => createPathLooks({ locate: locateToOpen, tell: tellLook }))
  const finish = (run: () => void) => {
    leave()
    run()
    onLeave?.()
  }
  function openPath(path: TypedPath) {
    if (onTypedPath) return finish(() => onTypedPath(path.typed))
    // Go back to the first row, which shows the progress of the look-up.
    dispatch({ type: 'revert' })
    const openFile = (hostPath: string) => finish(() => open.openFile(hostPath))
    const openFolder = (hostPath: string) => finish(() => open.openFolder(hostPath))
    void looks.look(path, { openFile, openFolder })
  }

  const typed = isEditing ? typedTextIn(state) : ''
  const path = typedPathHere(typed)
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
  const found = told?.missed ? missedRows(told.missed, typed, open) : isEditing ? addressRows(sources, open) : NOTHING
  // Keep the rows unchanged while the person picks from them.
  const [held, setHeld] = useState<OfferedRows>()
  const { completion, rows } = highlight > 0 && held ? held : found
  const shownCompletion = highlight === 0 ? completion : ''

  const run = (row: OmnibarRow) => (row.leavesItself ? row.run() : finish(row.run))

  function onKeyDown(event: KeyboardEvent<HTMLInputElement>) {
    if (event.nativeEvent.isComposing || event.ctrlKey || event.metaKey || event.altKey) return
    // Escape in the field must not close anything in the window.
    if (event.key === 'Escape') event.stopPropagation()
    const isAtEnd = event.currentTarget.selectionStart === query.length
    const now = { completion: shownCompletion, highlight, isAtEnd, isPath: isTypedPath, query, rests: !isHome, rows, typed }
    const step = keyStep(event.key, event.shiftKey, now)
    if (!step) return
    event.preventDefault()
    switch (step.type) {
      case 'run':
        return run(step.row)
      case 'openPath':
        return openPath(typedPathHere(step.words)!)
      case 'leave':
        leave()
        if (onLeave) return onLeave()
        if (!cameFrom.current || !(writeOnInText(cameFrom.current) || writeOnIn(cameFrom.current))) focusScreenHome({ leaving: false })
        return
      case 'nothing':
        return
      case 'highlight':
        setHeld({ completion, rows })
    }
    dispatch(step)
  }

  return (
    <div
      className={cn(
        'relative flex h-7 min-w-0 flex-1 items-center rounded-sm text-sm has-[input:focus]:bg-secondary has-[input:focus]:inset-ring has-[input:focus]:inset-ring-ring',
        !rests && 'bg-secondary',
        className,
      )}
      onMouseDown={(event) => {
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
          data-keyboard-home={isHome ? '' : undefined}
          onBlur={({ currentTarget }) => {
            looks.forget()
            setHeld(undefined)
            // If the whole window lost the focus, keep the typed text, because the focus returns here with the window.
            dispatch({ type: 'blur', ...(document.activeElement !== currentTarget && { place }) })
          }}
          onChange={({ nativeEvent, target }) => {
            const isAtEnd = target.selectionStart === target.value.length
            // A pasted address is whole.
            const isTyping = /^insert(Composition)?Text$/.test((nativeEvent as InputEvent).inputType)
            // Behind a text that fills the field, nobody would see the rest.
            const hasRoom = target.scrollWidth <= target.clientWidth
            dispatch({ type: 'input', query: target.value, canComplete: isAtEnd && isTyping && hasRoom })
          }}
          onFocus={({ currentTarget, relatedTarget }) => {
            cameFrom.current = relatedTarget instanceof HTMLElement && isTypingTarget(relatedTarget) ? relatedTarget : undefined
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

/** Whether a click beside the text is meant for the field, and not for a control in it. */
function meansField({ button, ctrlKey, currentTarget, target }: MouseEvent, input: HTMLInputElement | null): boolean {
  if (button !== 0 || (ctrlKey && isMacOS()) || target === input) return false
  // Elements that float above the page, such as the menu of a control, aren't part of the field.
  return target instanceof Element && currentTarget.contains(target) && !target.closest('button, [draggable=true]')
}

/** Focuses the field of an empty tab, unless the person is typing elsewhere. */
function useKeyboardWhenBlank(input: { readonly current: HTMLInputElement | null }, isBlank: boolean): void {
  const isUp = useIsActiveTab()
  useEffect(() => {
    if (isBlank && isUp && !isTypingTarget(document.activeElement)) input.current?.focus({ preventScroll: true })
  }, [input, isBlank, isUp])
}
