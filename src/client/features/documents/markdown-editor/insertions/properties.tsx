import { Plus, X } from 'lucide-react'
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { cn } from '../../../../kit/tools/cn.ts'
import { registerOpenField } from '../../../../kit/tools/open-fields.ts'
import { Button } from '../../../../kit/ui/button.tsx'
import { toast } from '../../../../kit/ui/toast/index.ts'
import { openSourcePopover } from '../code-and-html/source-popover.ts'
import type { DocumentPartProps } from '../editor-part.ts'
import { setDraft } from '../session/drafts.ts'
import { handleHistoryKey } from './front-matter-steps.ts'
import {
  addFrontMatterField,
  changeProperty,
  isPropertySource,
  propertiesOf,
  removeProperty,
  setFrontMatterField,
  setPropertySource,
  sourceOfProperty,
  type Property,
} from './front-matter-fields.ts'

/** The front matter as rows above the text. */
export function Properties({ frontMatter, frontMatterRevision, session }: DocumentPartProps) {
  const [own, setOwn] = useState({ frontMatter, revision: frontMatterRevision })
  const [added, setAdded] = useState<{ key: string; value: string }>()
  // Another writer's change replaces what was typed before it.
  if (own.revision !== frontMatterRevision) setOwn({ frontMatter, revision: frontMatterRevision })
  const rows = propertiesOf(own.frontMatter)

  /** Counts the visits to the fields: what is typed during one of them is undone together. */
  const visit = useRef(0)

  const set = (changed: string, group?: string) => {
    // A horizontal line at the very start of the text would be read as the start of front matter, so write an empty one.
    const next = changed || session.view.state.doc.firstChild?.type.name !== 'hr' ? changed : '---\n---\n'
    setOwn({ frontMatter: next, revision: frontMatterRevision })
    session.setFrontMatter(next, group)
  }
  /** Adds a new property to the text once it has a name that isn't taken. */
  const place = ({ key, value }: { key: string; value: string }) => {
    if (!key || rows.some((row) => row.key === key)) return
    setAdded(undefined)
    set(setFrontMatterField(own.frontMatter, key, value))
  }
  // A property without a name, or with one that is taken, must not be lost with the tab.
  useEffect(() => {
    const { key = '', value = '' } = added ?? {}
    setDraft(
      session.view,
      'property',
      key || value ? (now) => ({ frontMatter: addFrontMatterField(now.frontMatter, key, value) }) : undefined,
    )
  }, [added, session])
  const isAdding = added !== undefined
  const placeOnLeave = useEffectEvent(() => added && place(added))
  useEffect(() => (isAdding ? registerOpenField(() => placeOnLeave()) : undefined), [isAdding])
  const now = useRef({ frontMatter, set })
  useLayoutEffect(() => {
    now.current = { frontMatter: own.frontMatter, set }
  })
  /** Edits a value that doesn't fit into one line as source. Others may change the rest of the front matter meanwhile. */
  const editSource = (anchor: Element, key: string, source: string) => {
    const indexIn = (current: string) => propertiesOf(current).findIndex((row) => row.key === key)
    openSourcePopover(session.view, anchor, {
      title: 'Property',
      value: source,
      draftOf: (typed) => (written) => ({ frontMatter: setPropertySource(written.frontMatter, indexIn(written.frontMatter), typed) }),
      save(typed) {
        const { frontMatter: current, set: setNow } = now.current
        const index = indexIn(current)
        const isValid = isPropertySource(current, index, typed)
        if (isValid) setNow(setPropertySource(current, index, typed))
        else
          toast.error('This isn’t a valid property', {
            description: 'Each line begins with a name and a colon, or belongs to the one above.',
          })
        return isValid
      },
    })
  }
  const isNone = !rows.length && !added
  return (
    <div
      className={cn('group/properties font-sans text-sm', isNone ? 'relative h-0' : 'mb-6 border-b border-border pb-2')}
      onFocus={() => visit.current++}
      onKeyDown={(event) => !added && handleHistoryKey(session.view, event) && event.preventDefault()}
    >
      {rows.map((row, index) => (
        <PropertyRow
          key={index}
          onChange={(change) => set(changeProperty(own.frontMatter, index, change), `property ${visit.current}`)}
          onEditSource={(anchor) => editSource(anchor, row.key, sourceOfProperty(own.frontMatter, index))}
          onRemove={() => {
            set(removeProperty(own.frontMatter, index))
            // The button is gone, and the keys for undoing have to reach the editor.
            session.view.focus()
          }}
          revision={own.revision}
          row={row}
          taken={rows.flatMap(({ key }, other) => (other === index ? [] : [key]))}
        />
      ))}
      {added && (
        <div
          onBlur={({ currentTarget, relatedTarget }) => {
            if (!currentTarget.contains(relatedTarget)) place(added)
          }}
        >
          <PropertyRow
            isNew
            onChange={(change) => setAdded({ ...added, ...change })}
            onRemove={() => setAdded(undefined)}
            row={{ ...added, kind: 'text' }}
            taken={rows.map(({ key }) => key)}
          />
        </div>
      )}
      {!added && (
        <Button
          className={cn(
            'text-muted-foreground',
            isNone ? 'absolute bottom-1 -left-2 opacity-0 hover:opacity-100 focus-visible:opacity-100' : '-ml-2',
          )}
          onClick={() => setAdded({ key: '', value: '' })}
          size="xs"
          type="button"
          variant="ghost"
        >
          <Plus absoluteStrokeWidth size={14} strokeWidth={1.5} />
          Add property
        </Button>
      )}
    </div>
  )
}

type PropertyRowProps = {
  isNew?: boolean
  onChange: (change: { key?: string; value?: string }) => void
  onEditSource?: (anchor: Element) => void
  onRemove: () => void
  /** Changes when somebody else than this row has changed the property, which replaces what was typed. */
  revision?: number
  row: Property
  /** The names of the other rows. Duplicate names would make the front matter invalid. */
  taken: readonly string[]
}

const FIELD =
  'h-7 min-w-0 rounded-sm bg-transparent px-2 hover:bg-accent focus:bg-field focus:inset-ring focus:inset-ring-input outline-none'

function PropertyRow({ isNew = false, onChange, onEditSource, onRemove, revision, row: { key, kind, value }, taken }: PropertyRowProps) {
  // Keep what is being typed as it is, even if the text stores it in another form or can't store it yet.
  const [typed, setTyped] = useState<string>()
  const [typedValue, setTypedValue] = useState<string>()
  const [seen, setSeen] = useState(revision)
  if (seen !== revision) {
    setSeen(revision)
    setTyped(undefined)
    setTypedValue(undefined)
  }
  const own = useRef<HTMLInputElement>(null)
  const name = typed ?? key
  const isTaken = taken.includes(name.trim())
  const isFixed = kind === 'fixed'
  return (
    <div className="group/row -ml-2 flex items-center gap-1">
      <input
        aria-invalid={isTaken || undefined}
        aria-label="Property name"
        autoFocus={isNew}
        className={cn(FIELD, 'w-36 flex-none text-muted-foreground aria-invalid:text-destructive-ink')}
        onBlur={() => setTyped(undefined)}
        onChange={({ target }) => {
          const next = target.value.trim()
          setTyped(target.value)
          if (isNew || (next && !taken.includes(next))) onChange({ key: next })
        }}
        onKeyDown={(event) => {
          if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
          event.preventDefault()
          own.current?.focus()
          own.current?.select()
        }}
        spellCheck={false}
        value={name}
      />
      <input
        aria-label={`Value of ${key}`}
        className={cn(FIELD, 'flex-1 read-only:cursor-pointer read-only:text-ellipsis read-only:text-muted-foreground')}
        aria-haspopup={isFixed ? 'dialog' : undefined}
        onBlur={() => setTypedValue(undefined)}
        onClick={({ currentTarget }) => isFixed && onEditSource?.(currentTarget)}
        ref={own}
        onKeyDown={(event) => {
          if (!isFixed || event.key !== 'Enter') return
          event.preventDefault()
          onEditSource?.(event.currentTarget)
        }}
        onChange={({ target }) => {
          setTypedValue(target.value)
          onChange({ value: target.value })
        }}
        readOnly={isFixed}
        title={isFixed ? 'Edit this property as text' : undefined}
        value={typedValue ?? value}
      />
      <Button
        aria-label="Remove property"
        className="opacity-0 group-focus-within/row:opacity-100 group-hover/row:opacity-100"
        onClick={onRemove}
        size="icon-sm"
        type="button"
        variant="ghost"
      >
        <X absoluteStrokeWidth size={14} strokeWidth={1.5} />
      </Button>
    </div>
  )
}
