/*
 * Draws the row of chips for what goes along with a message, and one dashed chip for something
 * that could be added. The caller owns the list: chips only call back, and the row changes once
 * new items arrive. Each item gets a React key from the chips drawn before, so it can keep its
 * element while it animates. Names, marks and versions are looked up per chip, and both kinds of
 * chip give focus back to the reply box before they report a click.
 */
import { useQuery } from '@tanstack/react-query'
import { MessageCircle, Plus, X } from 'lucide-react'
import { AnimatePresence, motion, useIsPresent } from 'motion/react'
import { useState, type ReactNode } from 'react'
import { displayPath, folderLabel } from '../../../../shared/host-path.ts'
import { useReducedMotion } from '../../../kit/hooks/use-reduced-motion.ts'
import { chatOfGroup } from '../../../../shared/tab-groups.ts'
import { api } from '../../../common/base/bridge-api.ts'
import { chatListOptions } from '../../../common/chats/chat-list-options.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { useVersionNamed } from '../../documents/versions/use-file-versions.ts'
import { VersionTag } from '../../documents/versions/version-marks.tsx'
import { MiddleTruncate } from '../../../kit/name-fit/middle-truncate.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../../kit/ui/tooltip.tsx'
import type { ScreenNames } from '../../../common/screen-names/window-screen.ts'
import { focusReplyBox } from '../../../kit/keyboard-focus/screen-home.ts'
import { useAppsBySlug } from '../../apps/apps-by-slug.ts'
import { useTaskTitles } from '../tasks/task-titles.ts'
import type { ContextItem, TabItem } from './context-item.ts'
import { drawnChipsOf, type DrawnChip } from './drawn-chips.ts'
import { heldChipOf } from './held-chip.ts'
import { HeldMark, ItemMark } from './held-mark.tsx'

const GOES_ALONG = 'Sent with your message'

type ContextChipsProps = {
  items: readonly ContextItem[]
  /**
   * Receives the same object that was passed in `items`, so a caller may compare it by identity.
   * BesideReply does this to tell its beside tab from the lines that were taken along.
   */
  onLeaveOut: (item: ContextItem) => void
  /** The message's own tabs. Clicking the chip of one selects it. */
  band?: { group: string; selectedId?: string; onSelect: (id: string) => void }
  /** Opens what a chip without such a tab stands for. */
  onShow?: (item: ContextItem) => void
  /** Something else that could be sent along. */
  offered?: { item: TabItem; onTake: () => void }
}

/** What will be sent with a message besides its text and attachments. */
export function ContextChips({ band, items, offered, onLeaveOut, onShow }: ContextChipsProps) {
  // Read by index below, so it must have one entry per item, in the same order.
  const drawn = useDrawnChips(items)
  return (
    <div
      aria-label="Sent with the message"
      className="scroll-fade chip-rows -mx-0.75 -mt-0.75 flex flex-none flex-wrap gap-1.5 px-0.75 pt-0.75 pb-2 empty:hidden"
      data-slot="context-chips"
      role="group"
    >
      <AnimatePresence initial={false} mode="popLayout">
        {items.map((item, index) => {
          const leaveOut = () => onLeaveOut(item)
          // Needs a band, so above a reply, where none is passed, no chip counts as own. With band
          // group "draft:one", a tab of that group is own, but a page that the draft's context
          // merely names is not, unless its open tab is in the group.
          const isOwn = item.kind === 'tab' && band !== undefined && item.tab.group === band.group
          // An own tab is selected in its band, and anything else is opened by onShow. If neither
          // applies this is undefined, and the chip's label becomes plain text instead of a
          // button.
          const show = isOwn ? () => band.onSelect(item.tab.id) : onShow && (() => onShow(item))
          // The key comes from the drawn chip, not from the item. An item's key changes when its
          // link opens in a tab, and React would then remove one chip and animate in another. The
          // offered chip has a prefix in its key, so it can't clash with the same item's included
          // chip while one leaves and the other appears.
          return (
            <ChipPresence key={drawn[index].key}>
              {item.kind === 'chat' ? (
                <ChatChip chat={item.chat} onLeaveOut={leaveOut} onShow={show} />
              ) : (
                <IncludedChip isSelected={isOwn && item.tab.id === band.selectedId} item={item} onLeaveOut={leaveOut} onShow={show} />
              )}
            </ChipPresence>
          )
        })}
        {offered && (
          <ChipPresence key={`offered ${offered.item.key}`}>
            <OfferedChip {...offered} />
          </ChipPresence>
        )}
      </AnimatePresence>
    </div>
  )
}

function useDrawnChips(items: readonly ContextItem[]): readonly DrawnChip[] {
  // The chips of the last render, from which drawnChipsOf carries keys over.
  const [before, setBefore] = useState<readonly DrawnChip[]>([])
  const drawn = drawnChipsOf(items, before)
  // Setting state while rendering makes React render this component again at once, before its
  // children. The comparison is by content, because a freshly built array would differ by
  // reference each time and the renders would not end. It settles as soon as drawnChipsOf returns
  // what it was given.
  if (JSON.stringify(drawn) !== JSON.stringify(before)) setBefore(drawn)
  return drawn
}

/** Animates a chip that appears or disappears, like a tab. */
function ChipPresence({ children, ref }: { children: ReactNode; ref?: React.Ref<HTMLSpanElement> }) {
  // AnimatePresence keeps a removed chip mounted until its exit animation ends. It is inert during
  // that time, so it can't be clicked or focused again.
  const isPresent = useIsPresent()
  // With reduced motion the duration is 0, so chips still mount and leave through the same path,
  // just without visible movement.
  const isStill = useReducedMotion()
  const away = { opacity: 0, scale: 0.9 }
  // The ref must reach this DOM element, because the "popLayout" mode measures a leaving child
  // through it.
  return (
    <motion.span
      animate={{ opacity: 1, scale: 1 }}
      className="inline-flex max-w-60 min-w-0"
      exit={away}
      inert={!isPresent}
      initial={away}
      ref={ref}
      transition={{ duration: isStill ? 0 : 0.15, ease: 'easeOut' }}
    >
      {children}
    </motion.span>
  )
}

type ChipProps = { onLeaveOut: () => void; onShow?: () => void }

/** The chip of another chat. A deleted chat has none. */
function ChatChip({ chat, ...chip }: ChipProps & { chat: string }) {
  // Despite its name, `chats` holds one title. It is undefined until the list has loaded, and an
  // empty string if the list has no chat with this id.
  const { data: chats } = useQuery({ ...chatListOptions, select: (rows) => rows.find(({ id }) => id === chat)?.title ?? '' })
  // Compares with the empty string exactly, so that a list still loading shows "Chat" instead of
  // hiding the chip.
  if (chats === '') return null
  return <ContextChip mark={<MessageCircle className="shrink-0 text-muted-foreground" size={16} />} name={chats ?? 'Chat'} {...chip} />
}

function IncludedChip({ item, ...chip }: ChipProps & { isSelected: boolean; item: TabItem }) {
  const named = useItemNamed(item)
  return <ContextChip mark={<TabItemMark item={item} />} paths={item.items?.map(({ path }) => path)} {...named} {...chip} />
}

type ItemNamed = { name: string; /** Set for an earlier version of a file. */ version?: number }

function useItemNamed(item: TabItem): ItemNamed {
  const name = nameOfItem(item, { appsBySlug: useAppsBySlug(), taskTitles: useTaskTitles() })
  // Only a single file or folder can be named as a version. With two or more items the path is
  // undefined, but the hook below is still called, since hooks must run on each render.
  const copy = item.items?.length === 1 ? item.items[0].path : undefined
  const version = useVersionNamed(chatOfGroup(item.tab.group ?? ''), copy)
  return version ? { name: version.name, version: version.number } : { name }
}

/**
 * One path gives its own label, and three selected files give "3 items". A web page or app screen
 * has no items and uses the title of its held chip, or an empty name if that chip has none.
 */
function nameOfItem(item: TabItem, names: ScreenNames): string {
  const { items } = item
  if (items?.length === 1) return folderLabel(items[0].path)
  if (items) return `${items.length} items`
  const held = heldChipOf(item, names)
  return 'title' in held ? held.title : ''
}

/**
 * Several items share the mark of the first one.
 */
const TabItemMark = ({ item: { items, tab } }: { item: TabItem }) => (items?.length ? <ItemMark item={items[0]} /> : <HeldMark tab={tab} />)

type ContextChipProps = ChipProps & ItemNamed & { isSelected?: boolean; mark: ReactNode; paths?: readonly string[] }

function ContextChip({ isSelected = false, mark, name, onLeaveOut, onShow, paths, version }: ContextChipProps) {
  // A span can't take keyboard focus, so a chip that opens nothing isn't a stop for the Tab key.
  // The button attributes below are added under the same condition.
  const Label = onShow ? 'button' : 'span'
  return (
    <span
      className={cn(
        'inline-flex h-7 min-w-0 items-stretch rounded-md text-sm inset-ring inset-ring-border select-none',
        isSelected ? 'bg-brand-soft' : 'bg-card',
      )}
      data-slot="context-chip"
    >
      <Tooltip>
        <TooltipTrigger asChild>
          <Label
            className={cn('flex min-w-0 items-center gap-1.75 rounded-md pl-2', onShow && 'hover:text-soft-foreground')}
            {...(onShow && { 'aria-pressed': isSelected, onClick: onShow, type: 'button' as const })}
          >
            {mark}
            <MiddleTruncate extension text={name} />
            {version !== undefined && <VersionTag number={version} />}
          </Label>
        </TooltipTrigger>
        <ChipLabel paths={paths} said={GOES_ALONG} />
      </Tooltip>
      <button
        aria-label={`Leave ${name} out`}
        className="grid w-6.5 shrink-0 place-items-center rounded-md text-muted-foreground hover:text-foreground"
        onClick={({ currentTarget }) => {
          // Focus moves first, while the clicked button is still in place. Leaving the item out
          // removes this chip, and the focus would be lost with it.
          focusReplyBox(currentTarget)
          onLeaveOut()
        }}
        type="button"
      >
        <X size={12} strokeWidth={2} />
      </button>
    </span>
  )
}

/** Offers what the window shows. Clicking it adds it to the message. */
function OfferedChip({ item, onTake }: { item: TabItem; onTake: () => void }) {
  const { name, version } = useItemNamed(item)
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <button
          aria-label={`Take ${name} along`}
          className="inline-flex h-7 min-w-0 items-center gap-1.75 rounded-md border border-dashed border-input px-2 text-sm text-muted-foreground select-none hover:bg-accent hover:text-foreground"
          data-slot="offered-chip"
          onClick={({ currentTarget }) => {
            // Same order as when leaving a chip out: taking the item along replaces this button
            // with an included chip.
            focusReplyBox(currentTarget)
            onTake()
          }}
          type="button"
        >
          <Plus className="shrink-0" size={14} />
          <MiddleTruncate extension text={name} />
          {version !== undefined && <VersionTag number={version} />}
        </button>
      </TooltipTrigger>
      <ChipLabel paths={item.items?.map(({ path }) => path)} said="Include it with your message" />
    </Tooltip>
  )
}

/**
 * Paths serve as React keys here, so one chip's paths must be distinct. Chats have no paths and
 * show only the sentence.
 */
const ChipLabel = ({ paths = [], said }: { paths?: readonly string[]; said: string }) => (
  <TooltipContent>
    <span className="grid wrap-anywhere">
      {said}
      {paths.map((path) => (
        <span className="text-muted-foreground" key={path}>
          {displayPath(path, api?.homeDir)}
        </span>
      ))}
    </span>
  </TooltipContent>
)
