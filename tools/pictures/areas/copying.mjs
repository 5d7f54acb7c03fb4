import { act, newPeople, standIn } from '../../../tests/sync/people.mjs'
import { addHost } from '../../../tests/sync/steps.mjs'
import { dialogIsGone, fromRowMenu, rowAt } from '../../../tests/window/lists.mjs'
import { holdNotices, pointer, press } from '../../../tests/window/person.mjs'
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
    const openMenu = async () => {
      await window.run(() => document.querySelector('main [role=listbox]').focus())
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
    people[0].teamStore.chooseTeam(people[0].userId, guests)
    await addHost(people[0], 'crane')
    await people[0].sync()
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
    press('Escape')

    await switchTo('The night shift of the branch office in Rotterdam')
    await window.sees('crane')
    await openMenu()
    await take(window, 'menu-of-viewer', everywhere)
    press('Escape')

    await switchTo('Personal')
    await pointer.moveTo(window, rowAt(2))
    pointer.down()
    await pointer.moveTo(window, rowAt(3))
    await pointer.moveTo(window, 'nav [aria-label="Switch team"]')
    await window.appears('nav [aria-label=Operations]')
    await pointer.moveTo(window, 'nav [aria-label=Operations]')
    await take(window, 'drag', { themes: ['dark', 'light'] })
    pointer.up()
    await take(window, 'dropped', { themes: ['dark', 'light'] })
    await window.click('button', 'Cancel')
    await dialogIsGone(window)

    const fleet = await window.storeRecord('cache_encrypted_folder', { name: 'Fleet' })
    for (let i = 0; i < 200; ++i)
      await window.storeRecord(
        'cache_encrypted_host',
        { name: `node-${i}`, host: `10.9.0.${i}`, port: 22, username: 'root', authType: 'none' },
        { folderId: fleet },
      )
    await window.reload()
    await window.click('link', 'Hosts')
    await window.run(() => document.querySelector('main [role=listbox]').focus())
    press('ctrl+a')
    await openMenu()
    await window.click('menuitem', 'Move to…')
    await window.click('checkbox', 'With passwords, keys and identities')
    await window.sees('238 hosts')
    await take(window, 'many', everywhere)
    await window.click('button', 'Move')
    await take(window, 'many-busy', { themes: ['dark'] })
    await window.sees('in Operations now')
  },
  { args: [trustArgument(await standIn.test('trust'))] },
).finally(() => Promise.all(ends.map(end => end())))
