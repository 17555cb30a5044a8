import type { Level } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { Select, SelectContent, SelectItem, SelectSeparator, SelectTrigger, SelectValue } from '../../../kit/ui/select.tsx'

/** The access levels, from most to least open. */
const LEVELS: readonly { level: Level; label: string }[] = [
  { level: 'allow', label: 'Always allow' },
  { level: 'readOnly', label: 'Read only' },
  { level: 'ask', label: 'Ask first' },
  { level: 'never', label: 'Not allowed' },
]
/** An app is used or it is not. */
export const APP_LEVELS = LEVELS.filter(({ level }) => level !== 'readOnly')

const REMOVE = 'remove'

type LevelSelectProps = {
  /** Names what the level applies to, for screen readers. */
  label: string
  level: Level
  levels?: typeof LEVELS
  onSelect: (level: Level) => void
  onRemove?: () => void
}

/** Chooses how far the agent may go with something. Shown at the end of its row. */
export function LevelSelect({ label, level, levels = LEVELS, onRemove, onSelect }: LevelSelectProps) {
  const choose = (value: string) => {
    const chosen = levels.find((each) => each.level === value)
    if (chosen) onSelect(chosen.level)
    else if (value === REMOVE) onRemove?.()
  }
  return (
    <Select onValueChange={choose} value={level}>
      <SelectTrigger aria-label={`Access for ${label}`} className="w-32 shrink-0" size="sm">
        <SelectValue />
      </SelectTrigger>
      <SelectContent align="end">
        {levels.map((each) => (
          <SelectItem key={each.level} value={each.level}>
            {each.label}
          </SelectItem>
        ))}
        {onRemove && <SelectSeparator />}
        {onRemove && <SelectItem value={REMOVE}>Remove</SelectItem>}
      </SelectContent>
    </Select>
  )
}
