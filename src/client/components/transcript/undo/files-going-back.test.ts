import { expect, test } from 'vitest'
import { filesGoingBack } from './files-going-back.ts'

test('a file that two replies under one footer changed is not said to stay', () => {
  const [plan, songs] = ['/choir/plan.txt', '/choir/songs.txt'].map((file) => ({ copy: `${file}.kept`, file }))
  const later = { back: [plan], changedSince: [] }
  const earlier = { back: [songs], changedSince: ['plan.txt', 'tour.txt'] }
  expect(filesGoingBack([later, earlier])).toEqual({ back: [plan, songs], since: ['tour.txt'] })
})
