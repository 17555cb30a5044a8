import { Search } from 'lucide-react'
import { useEffect, type RefObject } from 'react'
import { Button } from '../../../../kit/ui/button.tsx'
import { SearchField } from '../../../../kit/ui/search-field.tsx'
import { ToolbarTooltip } from '../../../../kit/ui/toolbar-tooltip.tsx'
import { KIND_GROUPS, type KindGroup } from '../../../../common/files/listing/kinds.ts'

type SearchFieldProps = {
  field: RefObject<HTMLInputElement | null>
  folder: string
  /** The person has opened the field, and not only come back to what they had searched for. */
  isAskedFor: boolean
  kinds: readonly KindGroup[]
  /** Moves the focus to the results. */
  onDown: () => boolean
  onExpandedChange: (isExpanded: boolean) => void
  onKindsChange: (kinds: readonly KindGroup[]) => void
  onValueChange: (text: string) => void
  value: string
}

const tokenOf = (kind: KindGroup) => ({ id: kind, label: kind })

/** Searches the current folder by words and by kinds of files. A kind is suggested once the person starts typing its name. */
function FileSystemSearchField({
  field,
  folder,
  isAskedFor,
  kinds,
  onDown,
  onExpandedChange,
  onKindsChange,
  onValueChange,
  value,
}: SearchFieldProps) {
  useEffect(() => {
    if (isAskedFor) field.current?.focus()
  }, [field, isAskedFor])
  const words = value.trim().toLowerCase()
  return (
    <SearchField
      field={field}
      label={`Search “${folder}”`}
      leavesAtOnce
      search={value}
      suggestions={KIND_GROUPS.filter((kind) => !kinds.includes(kind) && kind.toLowerCase().startsWith(words)).map(tokenOf)}
      suggestsAsTyped
      tokens={kinds.map(tokenOf)}
      onDown={onDown}
      onLeave={() => onExpandedChange(false)}
      onSearch={onValueChange}
      onTokens={(tokens) => {
        // The typed text was the name of the kind.
        if (tokens.length > kinds.length) onValueChange('')
        onKindsChange(tokens.map(({ id }) => id as KindGroup))
      }}
    />
  )
}

/** The search field, or the button that opens it. */
export const SearchControl = ({ isExpanded, ...props }: SearchFieldProps & { isExpanded: boolean }) =>
  isExpanded ? (
    <FileSystemSearchField {...props} />
  ) : (
    <ToolbarTooltip label="Search this folder">
      <Button aria-label="Search this folder" size="icon" variant="ghost" onClick={() => props.onExpandedChange(true)}>
        <Search absoluteStrokeWidth size={16} strokeWidth={1.5} />
      </Button>
    </ToolbarTooltip>
  )
