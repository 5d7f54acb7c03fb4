import { act, newPeople, standIn } from '../../../tests/sync/people.mjs'
import { clickInRow, dialogIsGone, fromRowMenu } from '../../../tests/window/lists.mjs'
import { chooseServer, signUp } from '../../../tests/window/server-account.mjs'
import { startRelay, trustArgument } from '../../../tests/window/stand-in.mjs'
import { inWindow, large, resize, small, take } from '../camera.mjs'

const anna = { email: 'anna@example.com', password: 'correct horse', name: 'Anna' }
const ends = []
const people = await newPeople(
  { after: end => ends.push(end) },
  4,
  i => `${['bob', 'carla', 'dmitri', 'eve'][i]}@example.com`,
)
const [bob, carla, , eve] = people
const line = await startRelay(standIn)
const themes = ['dark', 'light']
const everywhere = { themes, sizes: [large, small] }
const lie = (lie, { email }) => standIn.test('lie', { lie, email })

await inWindow(
  async window => {
    const answer = async (opener, field, text, button) => {
      await window.click('button', opener)
      await window.type(field, text)
      await window.click('button', button)
      await dialogIsGone(window)
    }
    await chooseServer(window, line.url)
    await signUp(window, standIn, anna)
    await window.click('link', 'Teams')
    await window.sees('No teams yet')
    await take(window, 'empty', { themes })

    await answer('New team', 'Name', 'Operations', 'Create team')
    await window.click('button', 'Invite…')
    await window.type('Email', 'nobody@example.com')
    await window.click('button', 'Send invitation')
    await window.sees('Nobody with this email')
    await take(window, 'invite-refused', { themes, sizes: [small] })
    await window.click('button', 'Cancel')
    await dialogIsGone(window)
    for (const { email } of people) await answer('Invite…', 'Email', email, 'Send invitation')
    const teamId = await window.run(() => location.pathname.split('/').at(-1))
    for (const person of people.slice(0, 3)) await act(person, 'acceptInvitation', teamId)
    await clickInRow(window, bob.email, 'Safety number…')
    await take(window, 'safety-number', everywhere)
    await window.click('button', 'Mark as verified')
    await window.sees('Verified')
    await take(window, 'team', everywhere)
    await clickInRow(window, eve.email, 'Remove…')
    await take(window, 'remove', { themes })

    const directoryWork = [{ email: 'frank@example.com', change: 'add' }]
    await window.click('button', 'Cancel')
    await standIn.test('team', { teamId, directoryWork })
    await window.sees('directory asks for')
    await take(window, 'directory', { themes })
    await standIn.test('team', { teamId, directoryWork: [] })
    await clickInRow(window, eve.email, 'Remove…')

    await lie('extra-member', eve)
    await window.click('button', 'Remove member')
    await dialogIsGone(window)
    await lie('swap-key-in-log', bob)
    await window.sees('Safety number changed')
    await window.sees('This team needs a new key')
    await take(window, 'needs-key', everywhere)
    await lie('roll-back', anna)
    await window.sees('This team could not be verified')
    await take(window, 'refused', everywhere)
    await window.click('link', 'Teams')
    await take(window, 'refused-in-list', { themes })
    await lie('none', anna)
    await window.seesNoMore('could not be verified')

    const databases = await act(carla, 'createTeam', 'Databases')
    await act(carla, 'invite', databases, anna.email, 'viewer')
    const lent = await carla.hosts.createHost(
      { name: 'db-1', host: '10.0.0.7', port: 22, username: 'root', authType: 'password', password: 'x' },
      null,
    )
    const shares = carla.shares.currentShares()
    await shares.share({ entryId: lent.id, entityType: 'host' }, anna.email)
    await window.sees('invites you to')
    await window.sees('wants to share')
    await take(window, 'invitations', everywhere)
    await window.run(() => [...document.querySelectorAll('ul[aria-label=Invitations] button')].at(-1).click())
    await window.sees('It comes as soon as')
    await take(window, 'accepted', { themes })
    await window.click('button', 'Accept')
    await window.sees('Viewer')

    await window.click('button', 'Switch team')
    await take(window, 'switch', { themes })
    await window.click('menuitem', 'Databases')
    await take(window, 'viewer', { themes })
    await window.click('button', 'Switch team')
    await window.click('menuitem', 'Personal')
    await shares.refresh()
    await window.sees('Shared with you')
    await take(window, 'personal', { themes })

    await window.click('button', 'New host')
    for (const field of Object.entries({ Name: 'web-1', Address: '10.0.0.5', Password: 'secret' }))
      await window.type(...field)
    await window.click('button', 'Add host')
    await dialogIsGone(window)
    await fromRowMenu(window, 'web-1', 'Share…')
    for (const { email } of people.slice(1, 3)) {
      await window.type('Email', email)
      await window.click('button', 'Share')
      await window.appears(`li[aria-label="${email}"]`)
    }
    await carla.shares.currentShares().refresh()
    const [{ id }] = carla.shareStore.useShares.getState().invitations
    await carla.shares.currentShares().accept(id)
    await window.sees('Has access')
    await take(window, 'share', everywhere)
    await window.click('button', 'Done')

    line.isDown = true
    line.cut()
    await window.click('link', 'Teams')
    await window.click('link', 'Operations')
    await window.sees('could not be reached')
    await take(window, 'offline', { themes })
    line.isDown = false

    await lie('swap-key-in-log', anna)
    await window.reload()
    await resize(window, small)
    await window.click('button', 'Details')
    await window.find('button', 'Check now')
    await take(window, 'warning', { themes, sizes: [small, large] })
  },
  { args: [trustArgument(await standIn.test('trust'))] },
).finally(() => Promise.all(ends.map(end => end())))
