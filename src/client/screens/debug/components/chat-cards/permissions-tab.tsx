/*
 * Draws the permission card in each of its listed states, from sample asks made by laying small
 * overrides over one complete open ask. The asks are built once on mount and then handed to the
 * chat's real card inside its dock. The chat id they are given belongs to no chat.
 */
import type { PermissionAsk } from '@tesselwick/workspace/lib/agent-tools/asks/drawn-ask.ts'
import { newDeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { ChatIdSchema } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { useState } from 'react'
import { DockedCard } from '../../../../features/chat/transcript/composer-dock/composer-dock.tsx'
import { PermissionAskCard } from '../../../../features/chat/transcript/permission-asks/permission-ask-card.tsx'
import { DebugState } from '../../debug-state.tsx'
import { Lead } from '../../lead.tsx'
import { permissionStates, type PermissionId } from './chat-cards-states.ts'

/** No chat has this id, so answers on this page have no effect. */
const NO_CHAT = ChatIdSchema.parse('no-chat')
/**
 * Target of each ask that does not override it; only 'ask-app' and 'ask-page' do.
 */
const FOLDER = '/home/maren/Documents/Choir'
const STUDIO = 'the studio’s Mac'

/**
 * Each entry names just what differs from the default ask, so 'ask-folder' is empty: it is the
 * default.
 */
const ASKS: Readonly<Record<PermissionId, Partial<PermissionAsk>>> = {
  'ask-folder': {},
  'ask-app': { kind: 'app', target: 'Mail' },
  'ask-page': { kind: 'page', page: { title: 'Sign in to the hostel', url: 'https://hostel.example/login' }, target: 'tab' },
  'mac-asking': { status: 'macos-asking' },
  'mac-refused': { status: 'macos-refused' },
  'windows-blocked': { programs: ['tesselwick.exe'], status: 'windows-blocked' },
  'ask-again': { away: { by: 'Maren’s laptop', decision: 'allowed' } },
  'ask-failed': { failed: { decision: 'allowed', message: 'The folder isn’t there anymore.' } },
  'ask-elsewhere': { answerable: false, computer: STUDIO, here: false },
  'answered-from-here': {
    answerable: false,
    answered: { by: 'this computer', decision: 'allowed', taken: false },
    computer: STUDIO,
    here: false,
  },
}

/**
 * The overrides are spread last and therefore win. For 'mac-refused' the status 'open' becomes
 * 'macos-refused', while the kind stays 'folder' and the target stays FOLDER.
 */
function permissionAsk(id: PermissionId): PermissionAsk {
  // One moment serves both askedAt and the asker's own time, so the two cannot differ.
  const at = new Date()
  return {
    answerable: true,
    askedAt: at,
    askers: [{ at, reason: 'To compare last year’s offers', sessionId: StoreId.newSessionId() }],
    computer: 'this computer',
    device: newDeviceId(),
    here: true,
    id,
    kind: 'folder',
    status: 'open',
    target: FOLDER,
    ...ASKS[id],
  }
}

export function PermissionsTab() {
  // Held in state so that the generated session and device ids and the times survive later
  // renders.
  const [asks] = useState(() => permissionStates.map(({ id, label }) => ({ ask: permissionAsk(id), id, label })))
  return (
    <>
      <Lead>What an agent asks before it goes on. No agent waits for the answers that are given here.</Lead>
      {asks.map(({ ask, id, label }) => (
        <DebugState className="grid max-w-(--transcript-column) gap-2" id={id} key={id}>
          <h2 className="font-semibold">{label}</h2>
          <DockedCard count={1}>
            <PermissionAskCard ask={ask} chatId={NO_CHAT} />
          </DockedCard>
        </DebugState>
      ))}
    </>
  )
}
