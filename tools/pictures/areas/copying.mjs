import { act, newPeople, standIn } from '../../../tests/sync/people.mjs'
import { dialogIsGone, fromRowMenu } from '../../../tests/window/lists.mjs'
import { holdNotices, press } from '../../../tests/window/person.mjs'
import { chooseServer, signUp } from '../../../tests/window/server-account.mjs'
import { startRelay, trustArgument } from '../../../tests/window/stand-in.mjs'
import { inWindow, large, small, take } from '../camera.mjs'
import { fillVault } from '../sample-vault.mjs'

const ends = []
const context = { after: end => ends.push(end) }
const names = ['bob', 'carla', 'dmitri', 'eve']
const people = await newPeople(context, names.length, i => `${names[i]}@example.com`)
const line = await startRelay(standIn)
const everywhere = { themes: ['dark', 'light'], sizes: [large, small] }

await inWindow(
  async window => {
    const switchTo = async name => {
      await window.click('button', 'Switch team')
      await window.click('menuitem', name)
    }
    const openMenu = () => {
      press('shift+F10')
      return window.appears('[role=menu]')
    }
    await chooseServer(window, line.url)
    await signUp(window, standIn, { email: 'anna@example.com', password: 'correct horse' })
    await fillVault(window)
    await openMenu()
    await take(window, 'menu-without-teams', { themes: ['dark'] })
    press('Escape')

    await window.click('link', 'Teams')
    await window.click('button', 'New team')
    await window.type('Name', 'Operations')
    await window.click('button', 'Create team')
    await dialogIsGone(window)
    const teamId = await window.run(() => location.pathname.split('/').at(-1))
    for (const { email } of people) {
      await window.click('button', 'Invite…')
      await window.type('Email', email)
      await window.click('button', 'Send invitation')
      await dialogIsGone(window)
    }
    const guests = await act(people[0], 'createTeam', 'The night shift of the branch office in Rotterdam')
    await act(people[0], 'invite', guests, 'anna@example.com', 'viewer')
    await window.click('link', 'Teams')
    await window.click('button', 'Accept')
    await act(people[0], 'acceptInvitation', teamId)

    await window.click('link', 'Hosts')
    await switchTo('Operations')
    await window.sees('No hosts yet')
    await take(window, 'empty-team', everywhere)
    await window.click('button', 'Copy from your vault…')
    await take(window, 'choice', everywhere)
    await window.click('checkbox', 'All')
    await window.sees('members of Operations')
    await take(window, 'all', everywhere)
    await window.click('checkbox', 'With passwords, keys and identities')
    await window.sees('identities. All')
    await take(window, 'all-with-sign-in', everywhere)
    await window.click('button', 'Cancel')
    await dialogIsGone(window)

    await switchTo('Personal')
    await fromRowMenu(window, 'db1', 'Copy to…')
    await window.sees('members of Operations')
    await window.click('checkbox', 'With passwords, keys and identities')
    await window.sees('along')
    await take(window, 'one', everywhere)
    await holdNotices(window)
    await window.click('button', 'Copy')
    await window.sees('in Operations now')
    await take(window, 'notice', everywhere)
    await window.click('button', 'Show')
    await take(window, 'shown', everywhere)
    await openMenu()
    await take(window, 'menu', everywhere)
  },
  { args: [trustArgument(await standIn.test('trust'))] },
).finally(() => Promise.all(ends.map(end => end())))
