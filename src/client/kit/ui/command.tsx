import { Command as Primitive } from 'cmdk'
import { Search } from 'lucide-react'
import { createContext, useContext, useLayoutEffect, useRef, type ComponentProps, type KeyboardEvent, type RefObject } from 'react'
import { cn } from '../tools/cn.ts'

const ListContext = createContext<RefObject<HTMLDivElement | null>>({ current: null })

/** A list of commands or places with a search field above it. `label` is the field's name for screen readers. */
export function Command({ className, ...props }: ComponentProps<typeof Primitive> & { label: string }) {
  const list = useRef<HTMLDivElement>(null)
  return (
    <ListContext value={list}>
      <Primitive
        data-slot="command"
        {...props}
        className={cn('relative flex size-full flex-col overflow-hidden rounded-lg bg-popover text-sm text-popover-foreground', className)}
      />
    </ListContext>
  )
}

type CommandInputProps = ComponentProps<typeof Primitive.Input> & { containerClassName?: string }

export function CommandInput({ className, containerClassName, onValueChange, ...props }: CommandInputProps) {
  const list = useContext(ListContext)
  return (
    <div
      className={cn('flex h-10 shrink-0 items-center gap-2 border-b border-border px-3', containerClassName)}
      data-slot="command-input-wrapper"
    >
      <Search className="shrink-0 opacity-50" />
      <Primitive.Input
        data-slot="command-input"
        {...props}
        className={cn(
          'h-full min-w-0 flex-1 bg-transparent outline-none placeholder:text-muted-foreground disabled:cursor-not-allowed disabled:opacity-50',
          className,
        )}
        onValueChange={(search) => {
          onValueChange?.(search)
          // Wait until the filtered list has rendered, and then scroll to the best match at the top.
          setTimeout(() => list.current?.scrollTo({ top: 0 }))
        }}
      />
    </div>
  )
}

type CommandListProps = ComponentProps<typeof Primitive.List> & {
  /** Set if there is no search field, so that Tab reaches the list itself. */
  isFieldless?: boolean
}

export function CommandList({ className, isFieldless = false, ...props }: CommandListProps) {
  const list = useContext(ListContext)
  // The library overrides this attribute if it is passed as a prop.
  useLayoutEffect(() => {
    list.current?.setAttribute('tabindex', isFieldless ? '0' : '-1')
  }, [isFieldless, list])
  return (
    <Primitive.List
      data-slot="command-list"
      onKeyDown={isFieldless ? chooseBySpace : undefined}
      {...props}
      className={cn(
        'max-h-75 scroll-py-1 overflow-x-hidden overflow-y-auto overscroll-contain *:[[cmdk-list-sizer]]:h-full',
        isFieldless && 'rounded-[inherit] -outline-offset-3',
        className,
      )}
      ref={list}
    />
  )
}

/** Chooses the selected item with the space bar, for a list without a search field. Enter works in every list. */
function chooseBySpace(event: KeyboardEvent<HTMLElement>) {
  if (event.key !== ' ') return
  event.preventDefault()
  event.currentTarget.querySelector<HTMLElement>('[cmdk-item][data-selected=true]')?.click()
}

export const CommandEmpty = (props: ComponentProps<typeof Primitive.Empty>) => (
  <Primitive.Empty className="py-6 text-center text-sm text-muted-foreground" data-slot="command-empty" {...props} />
)

export const CommandGroup = ({ className, ...props }: ComponentProps<typeof Primitive.Group>) => (
  <Primitive.Group
    data-slot="command-group"
    {...props}
    className={cn(
      'p-1 **:[[cmdk-group-heading]]:px-2 **:[[cmdk-group-heading]]:py-1.5 **:[[cmdk-group-heading]]:text-xs **:[[cmdk-group-heading]]:font-medium **:[[cmdk-group-heading]]:text-muted-foreground',
      className,
    )}
  />
)

export const CommandItem = ({ className, ...props }: ComponentProps<typeof Primitive.Item>) => (
  <Primitive.Item
    data-slot="command-item"
    {...props}
    className={cn(
      'flex min-h-7 cursor-default items-center gap-2 rounded-sm px-2 py-1 select-none data-[selected=true]:bg-accent',
      'data-[disabled=true]:pointer-events-none data-[disabled=true]:opacity-50 [&_svg]:pointer-events-none [&_svg]:shrink-0 [&_svg]:text-muted-foreground',
      className,
    )}
  />
)

export const CommandShortcut = ({ className, ...props }: ComponentProps<'span'>) => (
  <span data-slot="command-shortcut" {...props} className={cn('ml-auto text-xs text-muted-foreground tabular-nums', className)} />
)
