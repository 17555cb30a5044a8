import { expect, test } from 'vitest'
import { withInnerFrames } from './inner-frames.ts'

const node = (nodeId: string, value: string, childIds: string[] = [], parentId?: string) => ({
  nodeId,
  role: { value },
  childIds,
  ...(parentId !== undefined && { parentId }),
  backendDOMNodeId: Number(nodeId),
})
/** A frame whose document contains a button and another frame. */
const treeWith = (inner: string) => ({
  nodes: [node('1', 'RootWebArea', ['2', inner]), node('2', 'button', [], '1'), node(inner, 'Iframe', [], '1')],
})
const lines = (tree: unknown) =>
  (tree as ReturnType<typeof treeWith>).nodes.map(({ nodeId, parentId, childIds, role }) => [nodeId, role.value, parentId, childIds.join()])

test('a frame’s tree includes the frames inside it, except closed files, other sites and removed frames', async () => {
  const inner: Record<string, string> = { 3: 'a', 4: 'closed', 5: 'other site', 6: 'gone' }
  const ask = async (method: string, { backendNodeId, frameId }: Record<string, unknown>) => {
    if (method === 'DOM.describeNode') {
      const frame = inner[String(backendNodeId)]
      return { node: { frameId: frame, ...(frame !== 'other site' && { contentDocument: { documentURL: frame } }) } }
    }
    if (frameId !== 'a') throw new Error('No such frame')
    return treeWith('4')
  }
  const open = async (frame: string) => lines(await withInnerFrames(treeWith(frame), { ask, hides: (address) => address === 'closed' }))
  expect(await open('3')).toEqual([
    ['1', 'RootWebArea', undefined, '2,3'],
    ['2', 'button', '1', ''],
    ['3', 'Iframe', '1', '3/2,3/4'],
    ['3/2', 'button', '3', ''],
    ['3/4', 'Iframe', '3', ''],
  ])
  for (const frame of ['4', '5', '6']) expect(await open(frame)).toEqual(lines(treeWith(frame)))
})

test('frames that contain each other do not cause an endless loop', async () => {
  const ask = async (method: string) =>
    method === 'DOM.describeNode' ? { node: { frameId: 'a', contentDocument: { documentURL: 'https://site.test/' } } } : treeWith('3')
  expect(lines(await withInnerFrames(treeWith('3'), { ask, hides: () => false })).length).toBeLessThan(30)
})
