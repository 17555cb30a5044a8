/*
 * Small controls shared by the debug page: a list entry that ticks the current choice, and a
 * labelled switch. Both leave their state to the caller.
 */
import { Check } from 'lucide-react'
import { useId } from 'react'
import { CommandItem } from '../../../kit/ui/command.tsx'
import { Label } from '../../../kit/ui/label.tsx'
import { Switch } from '../../../kit/ui/switch.tsx'

/**
 * The tick's column keeps its width when empty, so labels line up.
 */
type PickerItemProps = { isCurrent: boolean; label: string; onSelect: () => void; value: string }

/** A scenario or chat in the list. */
export const PickerItem = ({ isCurrent, label, onSelect, value }: PickerItemProps) => (
  <CommandItem onSelect={onSelect} value={value}>
    <span className="w-4 shrink-0">{isCurrent && <Check size={14} />}</span>
    <span className="min-w-0 truncate">{label}</span>
  </CommandItem>
)

type ToggleProps = { isOn: boolean; label: string; onChange: (isOn: boolean) => void }

/** One of the page's options. */
export function Toggle({ isOn, label, onChange }: ToggleProps) {
  // Ties the label to its own switch, even with several toggles on the page.
  const id = useId()
  return (
    <span className="flex shrink-0 items-center gap-2">
      <Switch checked={isOn} id={id} onCheckedChange={onChange} />
      <Label className="text-xs font-normal" htmlFor={id}>
        {label}
      </Label>
    </span>
  )
}
