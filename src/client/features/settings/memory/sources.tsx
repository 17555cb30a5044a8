/*
 * Holds the sources that memories can be imported from and the pieces that show them. Online
 * assistants are a fixed list, used both for the tiles of the import dialog and for the row of
 * logos. Local tools come from elsewhere by name, and here they only get an icon.
 */
import { FolderCog } from 'lucide-react'
import type { ReactNode } from 'react'
import { cn } from '../../../kit/tools/cn.ts'
import { AIProviderIcon } from '../../../common/providers/ai-provider-icon.tsx'

/** An online assistant with a memory. `mark` is the provider whose logo it gets. */
type WebSource = { name: string; site: string; mark: string }

/**
 * The order is the order on screen. Each `name` and each `mark` must be unique, since they serve
 * as React keys. `name` and `site` also end up in the text of the import message.
 */
export const WEB_SOURCES: readonly WebSource[] = [
  { name: 'ChatGPT', site: 'chatgpt.com', mark: 'chatgpt-account' },
  { name: 'Claude', site: 'claude.ai', mark: 'claude-account' },
  { name: 'Gemini', site: 'gemini.google.com', mark: 'google' },
  { name: 'Grok', site: 'grok.com', mark: 'grok-account' },
]

/** The logos of local tools, by the tool's name. */
const LOCAL_MARKS: Partial<Record<string, string>> = {
  'Claude Code': 'claude-account',
  Codex: 'chatgpt-account',
  'Gemini CLI': 'google',
}

/** A decorative row of logos of online assistants. */
export const SourceMarks = ({ className }: { className?: string }) => (
  <span aria-hidden className={cn('flex shrink-0 gap-1.5 text-soft-foreground', className)}>
    {WEB_SOURCES.map(({ mark }) => (
      <AIProviderIcon className="size-4" key={mark} type={mark} />
    ))}
  </span>
)

export function LocalSourceIcon({ name }: { name: string }) {
  // `Object.hasOwn` keeps a tool with a name like "constructor" from finding what each object
  // inherits. An unknown tool gets the folder icon.
  const mark = Object.hasOwn(LOCAL_MARKS, name) ? LOCAL_MARKS[name] : undefined
  return mark ? <AIProviderIcon className="size-5" type={mark} /> : <FolderCog size={20} />
}

/**
 * `isDashed` sets apart the tile that leads to another step instead of naming a source.
 */
type SourceTileProps = { icon: ReactNode; name: string; detail: string; onStart: () => void; isDashed?: boolean }

/** A source from which memories can be imported. */
export const SourceTile = ({ detail, icon, isDashed = false, name, onStart }: SourceTileProps) => (
  <button
    className={cn(
      'flex min-h-14 min-w-0 items-center gap-3 rounded-xl px-3 py-2 text-left hover:bg-accent active:bg-accent',
      isDashed ? 'border border-dashed border-input' : 'inset-ring inset-ring-border',
    )}
    onClick={onStart}
    type="button"
  >
    <span className="grid size-5 shrink-0 place-items-center text-soft-foreground">{icon}</span>
    <span className="min-w-0 flex-1">
      <span className="block truncate font-medium">{name}</span>
      <span className="block truncate text-xs text-muted-foreground">{detail}</span>
    </span>
  </button>
)
