import { RENAME_IDLE, renameStep, type RenameEvent } from '../../../../common/files/listing/rename.ts'
import { selectedPathsOf } from '../../../../common/files/listing/selection.ts'
import type { Listing } from '../listing.ts'
import { createKeysForName } from './keys-for-name.ts'

/** Some new names are never listed, for example in a folder that is too large to be listed whole. */
const LISTED_WITHIN_MS = 3000

const MODIFIERS = new Set(['Alt', 'AltGraph', 'CapsLock', 'Control', 'Fn', 'Meta', 'Shift'])
/** Pressing a modifier alone doesn't count as a key press yet. */
export const isModifier = ({ key }: { key: string }): boolean => MODIFIERS.has(key)

/** Controls renaming in place. It follows the listing's rows, the name field, and what else the person does in the window. */
export function createRenaming(listing: Listing) {
  const input: { current: HTMLInputElement | null } = { current: null }
  const keysForName = createKeysForName(listing, input)
  /** Each time the field opens, it gets a new one. */
  let caret: { current: readonly [start: number, end: number] | null } = { current: null }
  /** The text in the field, which outlives the field when its row is scrolled out of view. */
  let typed: string | undefined
  let watch: AbortController | undefined
  /** Set when renaming ends, to return the focus once the field is gone. */
  let givesKeyboardBack = false
  /** New names that aren't listed yet. */
  const unlisted = new Set<{ path: string; resolve: () => void }>()
  /** What the person does with a file whose new name is still being saved. */
  let afterSaving: (() => void) | undefined

  function send(event: RenameEvent): void {
    const before = listing.getState().rename
    const { effects, state } = renameStep(before, event)
    if (state === before) return
    typed = undefined
    if (state.phase === 'editing') caret = { current: null }
    const isEditing = state.phase === 'editing' || state.phase === 'saving'
    const { edited } = listing.getState()
    const entry = isEditing && (edited?.path === state.path ? edited : listing.entryAt(state.path))
    listing.update({ rename: state, edited: entry || undefined })
    watchWindow()
    // The host may start renaming a new folder whose row isn't in view yet.
    if (state.phase === 'editing' && before.phase !== 'saving') listing.nav.current?.reveal(state.path)
    for (const effect of effects) {
      if (effect.type === 'ended') givesKeyboardBack = true
      else {
        afterSaving = undefined
        // Meanwhile, the person may have begun to rename another file.
        const isCurrent = () => listing.getState().rename === state
        save(effect.path, effect.name).then(
          (isSelected) => {
            if (!isCurrent()) return
            send({ type: 'saved' })
            if (isSelected) afterSaving?.()
          },
          // The function that saves has already told the person why.
          () => {
            if (!isCurrent()) return
            const hasLeft = !input.current || !listing.hasKeyboard || listing.getState().selection.lead !== effect.path
            send({ type: 'save-failed' })
            // Otherwise, the field would take the keys and clicks that are meant for what the person does now.
            if (hasLeft) send({ type: 'cancel' })
          },
        )
      }
    }
  }

  /** Returns whether the file is still selected. */
  async function save(path: string, name: string): Promise<boolean> {
    // If the file is gone, the host tells the person so.
    const entry = listing.entryAt(path) ?? listing.getState().edited
    const { onRenameCommit } = listing.drawn.props
    if (!entry || !onRenameCommit) throw new Error('Nothing to rename')
    const to = await onRenameCommit(entry, name)
    if (entry.kind === 'folder') listing.nav.current?.renamed?.(path, to)
    await untilListed(to)
    // The person is somewhere else by now, where there is no such file.
    if (!listing.root.current) return false
    const selected = selectedPathsOf(listing.getState().selection)
    if (!selected.includes(path)) return false
    listing.selectPaths(selected.map((one) => (one === path ? to : one)))
    return true
  }

  async function untilListed(path: string): Promise<void> {
    if (listing.entryAt(path)) return
    const { promise, resolve } = Promise.withResolvers<void>()
    const awaited = { path, resolve }
    unlisted.add(awaited)
    const limit = setTimeout(resolve, LISTED_WITHIN_MS)
    await promise
    clearTimeout(limit)
    unlisted.delete(awaited)
  }

  function watchWindow(): void {
    watch?.abort()
    const { phase } = listing.getState().rename
    if (phase !== 'waiting' && phase !== 'editing') return
    watch = new AbortController()
    const options = { capture: true, signal: watch.signal }
    const onPress = ({ target }: Event) => {
      if (phase === 'waiting') send({ type: 'interrupt' })
      else if (!(target instanceof Node && input.current?.contains(target))) send({ type: 'accept', text: input.current?.value ?? draft() })
    }
    window.addEventListener('pointerdown', onPress, options)
    if (phase === 'waiting') window.addEventListener('keydown', (event) => isModifier(event) || send({ type: 'interrupt' }), options)
  }

  /** The initial text of the field. */
  const draft = () => {
    const { rename } = listing.getState()
    return typed ?? ('draft' in rename ? rename.draft : '')
  }

  return {
    input,
    caret: () => caret,
    send,
    draft,
    /** Must be called when a new folder is asked for, whose name may be typed before it is listed. */
    expectField: () => keysForName.begin(),
    accept: (text: string): void => {
      // Otherwise, the person has left the field for something else.
      const hasKeyboard = input.current === document.activeElement
      send({ type: 'accept', text })
      // The next keys are for the rows, however long saving takes.
      if (hasKeyboard) listing.focus()
    },
    cancel: () => send({ type: 'cancel' }),
    onInput: (value: string) => void (typed = value),
    start(path: string): void {
      if (!listing.drawn.props.onRenameCommit) return
      const { rename } = listing.getState()
      if (rename.phase === 'saving' && rename.path !== path) listing.update({ rename: RENAME_IDLE })
      send({ type: 'start', path, name: listing.entryAt(path)?.name ?? null })
    },
    /** Postpones what acts on the selected file while its new name is being saved. Returns whether that is so. */
    postpone(act: () => void): boolean {
      const { rename, selection } = listing.getState()
      if (rename.phase !== 'saving' || !selectedPathsOf(selection).includes(rename.path)) return false
      afterSaving = act
      return true
    },
    /** Must be called when the rows have changed. */
    listed(): void {
      send({
        type: 'listed',
        nameOf: (path) => (listing.entryAt(path) ?? listing.nav.rows.find((row) => row.path === path))?.name ?? null,
      })
      for (const { path, resolve } of unlisted) if (listing.entryAt(path)) resolve()
    },
    /** Must be called after each render. */
    drew(): void {
      if (!givesKeyboardBack || listing.getState().rename.phase !== 'idle') return
      givesKeyboardBack = false
      // Unless the person has gone on to something else.
      if (document.activeElement !== document.body) return
      listing.root.current?.focus({ preventScroll: true })
      const { lead } = listing.getState().selection
      if (lead !== null) listing.drawn.focusRow(lead)
    },
    /** Scrolls the field back into view when a key is pressed. Returns whether that was necessary. */
    resume(): boolean {
      const { rename } = listing.getState()
      if (rename.phase !== 'editing' || input.current) return false
      listing.nav.current?.reveal(rename.path)
      return true
    },
    stop: (): void => {
      watch?.abort()
      keysForName.end()
    },
  }
}
export type Renaming = ReturnType<typeof createRenaming>
