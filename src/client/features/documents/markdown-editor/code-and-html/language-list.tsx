import { autoUpdate, flip, offset, shift, useFloating } from '@floating-ui/react-dom'
import { useEffect, useId, useMemo, useState, type KeyboardEvent } from 'react'
import { createPortal } from 'react-dom'
import { commandKeyHeld } from '../../../../../shared/os-conventions.ts'
import { useAppZoomStyle } from '../../../../kit/hooks/use-app-zoom-style.ts'
import { usePortalContainer } from '../../../../kit/hooks/use-portal-container.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { Input } from '../../../../kit/ui/input.tsx'
import { floatingPanel } from '../../../../kit/ui/primitive.tsx'
import type { DocumentPartProps } from '../editor-part.ts'
import { codeBlockAt, type CodeBlock } from './code-block-at.ts'
import { fenceWordOf, rank, type LanguageEntry } from './languages.ts'

const PLAIN: LanguageEntry = { name: 'Plain text', alias: ['text', 'none'] }

/** The list for changing a code block's language. Opened by the button at the block's top, or with the usual shortcut for a code block. */
export function LanguageList({ host: { root }, session: { view } }: DocumentPartProps) {
  const [anchor, setAnchor] = useState<Element>()

  useEffect(() => {
    const ended = new AbortController()
    const options = { capture: true, signal: ended.signal }
    const open = (event: Event, button: Element | null | undefined) => {
      if (!button) return
      event.preventDefault()
      event.stopPropagation()
      setAnchor(button)
    }
    const targetOf = ({ target }: Event) => (target instanceof Element ? target : undefined)
    root.addEventListener('click', (event) => open(event, targetOf(event)?.closest('.language-button')), options)
    root.addEventListener(
      'keydown',
      (event) => {
        if (event.code !== 'KeyC' || !event.altKey || !commandKeyHeld(event)) return
        open(event, targetOf(event)?.closest('.milkdown-code-block')?.querySelector('.language-button'))
      },
      options,
    )
    return () => ended.abort()
  }, [root])

  if (!anchor) return null
  const end = (language: LanguageEntry | undefined) => {
    setAnchor(undefined)
    const block = codeBlockAt(view, anchor)
    if (!block) return
    if (language) setLanguage(view, block, language === PLAIN ? '' : fenceWordOf(language))
    anchor.closest('.milkdown-code-block')?.querySelector<HTMLElement>('.cm-content')?.focus()
  }
  return <Languages anchor={anchor} onEnd={end} />
}

const setLanguage = ({ dispatch, state }: DocumentPartProps['session']['view'], { pos }: CodeBlock, language: string) =>
  dispatch(state.tr.setNodeAttribute(pos, 'language', language))

function Languages({ anchor, onEnd }: { anchor: Element; onEnd: (language: LanguageEntry | undefined) => void }) {
  const [query, setQuery] = useState('')
  const [at, setAt] = useState(0)
  const found = useMemo(() => (query.trim() ? [...rank(query), ...rank(query, [PLAIN])] : [PLAIN, ...rank('')]), [query])
  const { floatingStyles, refs } = useFloating({
    strategy: 'fixed',
    placement: 'bottom-start',
    elements: { reference: anchor },
    whileElementsMounted: autoUpdate,
    middleware: [offset(4), flip({ padding: 8 }), shift({ padding: 8 })],
  })
  const id = useId()
  const onKeyDown = (event: KeyboardEvent) => {
    event.stopPropagation()
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    if (step) setAt((before) => Math.min(found.length - 1, Math.max(0, before + step)))
    else if (event.key === 'Enter') onEnd(found[at])
    else if (event.key === 'Escape') onEnd(undefined)
    else return
    event.preventDefault()
  }
  return createPortal(
    <div className="z-60" ref={refs.setFloating} style={floatingStyles}>
      <div className={floatingPanel('w-56 p-1')} style={useAppZoomStyle()}>
        <Input
          aria-activedescendant={found.length ? `${id}-${at}` : undefined}
          aria-controls={id}
          aria-expanded
          aria-label="Language"
          autoFocus
          className="mb-1 h-7"
          onBlur={() => onEnd(undefined)}
          onChange={({ target }) => {
            setQuery(target.value)
            setAt(0)
          }}
          onKeyDown={onKeyDown}
          placeholder="Language"
          role="combobox"
          spellCheck={false}
          value={query}
        />
        <ul aria-label="Languages" className="max-h-64 overflow-y-auto" id={id} role="listbox">
          {found.map((language, index) => (
            <li
              aria-selected={index === at}
              className={cn('flex h-7 items-center rounded-sm px-2 text-sm', index === at && 'bg-accent')}
              id={`${id}-${index}`}
              key={language.name}
              onMouseDown={(event) => {
                event.preventDefault()
                onEnd(language)
              }}
              onMouseMove={() => setAt(index)}
              ref={index === at ? (row) => row?.scrollIntoView({ block: 'nearest' }) : undefined}
              role="option"
            >
              {language.name}
            </li>
          ))}
          {!found.length && <li className="px-2 py-1 text-sm text-muted-foreground">No language with that name</li>}
        </ul>
      </div>
    </div>,
    usePortalContainer(),
  )
}
