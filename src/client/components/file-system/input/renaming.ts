import { renameStep, type RenameEvent } from '../model/rename.ts'
import type { Listing } from '../listing.ts'

const MODIFIERS = new Set(['Alt', 'AltGraph', 'CapsLock', 'Control', 'Fn', 'Meta', 'Shift'])
/** A modifier alone begins a press and is none yet. */
export const isModifier = ({ key }: { key: string }): boolean => MODIFIERS.has(key)

/** Drives the editing of a name in its row: from the listing's rows, the field and what else the person does in the window. */
export function createRenaming(listing: Listing) {
  const input: { current: HTMLInputElement | null } = { current: null }
  /** Each opened field has its own. */
  let caret: { current: readonly [start: number, end: number] | null } = { current: null }
  /** What stands in the field, also while its row is scrolled away. */
  let typed: string | undefined
  let watch: AbortController | undefined
  /** Once the field is gone. */
  let givesKeyboardBack = false

  function send(event: RenameEvent): void {
    const before = listing.getState().rename
    const { effects, state } = renameStep(before, event)
    if (state === before) return
    typed = undefined
    if (state.phase === 'editing') caret = { current: null }
    const isEditing = state.phase === 'editing' || state.phase === 'saving'
    listing.update({ rename: state, edited: isEditing ? (listing.getState().edited ?? listing.entryAt(state.path)) : undefined })
    watchWindow()
    // The host has put a new folder's name to be edited before anybody saw its row.
    if (state.phase === 'editing' && before.phase !== 'saving') listing.nav.current?.reveal(state.path)
    for (const effect of effects) {
      if (effect.type === 'ended') givesKeyboardBack = true
      else
        save(effect.path, effect.name).then(
          () => send({ type: 'saved' }),
          // Whoever saves has told why.
          () => send({ type: 'save-failed' }),
        )
    }
  }

  async function save(path: string, name: string): Promise<void> {
    const entry = listing.entryAt(path)
    const { onRenameCommit } = listing.drawn.props
    if (!entry || !onRenameCommit) throw new Error('Nothing to rename')
    await onRenameCommit(entry, name)
    if (entry.kind === 'folder') listing.nav.current?.renamed?.(entry.path, `${entry.parentPath}${name}/`)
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

  /** What the field opens with. */
  const draft = () => {
    const { rename } = listing.getState()
    return typed ?? ('draft' in rename ? rename.draft : '')
  }

  return {
    input,
    caret: () => caret,
    send,
    draft,
    accept: (text: string) => send({ type: 'accept', text }),
    cancel: () => send({ type: 'cancel' }),
    onInput: (value: string) => void (typed = value),
    start(path: string): void {
      if (!listing.drawn.props.onRenameCommit) return
      send({ type: 'start', path, name: listing.entryAt(path)?.name ?? null })
    },
    /** The rows changed. */
    listed: () => send({ type: 'listed', nameOf: (path) => listing.entryAt(path)?.name ?? null }),
    /** After each drawing. */
    drew(): void {
      if (!givesKeyboardBack || listing.getState().rename.phase !== 'idle') return
      givesKeyboardBack = false
      // Unless the person has gone on to something else.
      if (document.activeElement !== document.body) return
      listing.root.current?.focus({ preventScroll: true })
      const { lead } = listing.getState().selection
      if (lead !== null) listing.drawn.focusRow(lead)
    },
    /** A key pressed while the field is scrolled away brings it back. */
    resume(): boolean {
      const { rename } = listing.getState()
      if (rename.phase !== 'editing' || input.current) return false
      listing.nav.current?.reveal(rename.path)
      return true
    },
    stop: () => watch?.abort(),
  }
}
export type Renaming = ReturnType<typeof createRenaming>
