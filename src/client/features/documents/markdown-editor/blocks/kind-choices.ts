import { Code, Heading1, Heading2, Heading3, List, ListOrdered, ListTodo, TextQuote, Type, type LucideIcon } from 'lucide-react'
import type { BlockKind } from './block-kinds.ts'

/** What a block can be turned into, as menu items. */
export const KIND_CHOICES: readonly { icon: LucideIcon; kind: BlockKind; label: string }[] = [
  { icon: Type, kind: 'text', label: 'Text' },
  { icon: Heading1, kind: 'h1', label: 'Heading 1' },
  { icon: Heading2, kind: 'h2', label: 'Heading 2' },
  { icon: Heading3, kind: 'h3', label: 'Heading 3' },
  { icon: List, kind: 'bullet', label: 'Bullet list' },
  { icon: ListOrdered, kind: 'ordered', label: 'Numbered list' },
  { icon: ListTodo, kind: 'task', label: 'Task list' },
  { icon: TextQuote, kind: 'quote', label: 'Quote' },
  { icon: Code, kind: 'code', label: 'Code' },
]
