import { expect, it } from 'vitest';
import { apiCallOf } from './mode-gate-sources.ts';
import { addressActs } from './acts.ts';

/** As the guides of these services have them. */
const READING = String.raw`
/conversations.history?channel=C1&limit=50
/conversations.list /conversations.replies?channel=C1&ts=1.2 /users.info?user=U1 /users.lookupByEmail?email=a@b.example
/search.messages?query=delete /team.info /reactions.get /pins.list?channel=C1 /files.list /auth.test
/bot1:key/getUpdates?offset=5 /bot1:key/getChatMember?chat_id=1 /bot1:key/getMe
/repos/acme/app/issues?state=closed&sort=updated /repos/acme/create-react-app /repos/acme/deploy/pulls/5/files
/repos/acme/app/contents/src/users/create/page.tsx /repos/acme/app/pulls/5/merge /repos/acme/app/branches/feature/send
/repos/acme/app/actions/runs?event=push /repos/acme/app/compare/main...update /repos/acme/app/git/trees/main
/search/code?q=send+repo:acme/app /user/starred/acme/app /gists/5/star /notifications/threads/5/subscription
/projects/5/merge_requests?state=opened /projects/5/push_rule /projects/5/repository/files/src%2Fcreate%2Fpage.tsx
/projects/5/pipeline_schedules /projects/5/access_requests /projects/5/repository/archive /projects/5/export
/rest/api/3/issue/ABC-1?expand=changelog /rest/api/3/issue/createmeta /rest/api/3/search?jql=status=Open
/rest/agile/1.0/board/5/sprint /wiki/rest/api/content/5/child/page /issue/ABC-1/transitions
/gmail/v1/users/me/messages?q=is:unread /gmail/v1/users/me/drafts /gmail/v1/users/me/settings/forwardingAddresses
/drive/v3/files/5/export?mimeType=text/plain /drive/v3/changes/startPageToken /drive/v3/files?orderBy=modifiedTime
/calendars/primary/events?timeMin=2026-01-01&singleEvents=true&orderBy=startTime /youtube/v3/search?part=snippet&q=how+to+delete
/orders/5/payments /orders?status=open /orders.json?status=any /products/count.json /customers/5/orders
/deletions /posts /posts/5/comments /comments/5/post /settings/delete-policy /settings/auto-delete
/v1/charges?limit=3 /v1/refunds/5 /v1/payment_intents/5 /v1/checkout/sessions/5 /v1/balance_transactions /v2/checkout/orders/5
/v1/subscriptions?status=canceled /tickets/5/comments.json /tickets.json?sort_by=created_at
/w/api.php?action=query&list=search&srsearch=write /w/api.php?action=parse&page=Send
/rest/?method=flickr.photos.search&text=move /2.0/?method=artist.getinfo&artist=Close /api?module=account&action=balance
/query?function=TIME_SERIES_DAILY&symbol=PAY /data/2.5/weather?q=London /v1/forecast?latitude=1&hourly=rain
/oai?verb=ListRecords&set=physics:hep /translate?text=delete&target=de /entries/en/words?start=0&limit=10
/graphql?query={user(id:5){name}} /graphql?query=query+A{posts{id}} /api/v1/query?query=rate(updates[5m])
/_search?q=user:kim /logs/_count /_cat/indices?v /_cluster/health /containers/5/logs?follow=true /containers/json?all=1
/api/v1/namespaces/default/pods/web-5/log /apis/apps/v1/deployments /images/search?term=copy /containers/5/archive?path=/a
/channels/5/messages?before=6 /guilds/5/members /me/player/recently-played /me/playlists /playlists/5/tracks
/restaurants/5/add-ons /stops/5/departures /schedule /book/5 /blocks/latest /block/5 /players/5/transfers /addresses /updates
/v1/databases/5 /v1/blocks/5/children /boards/5/cards?fields=name,closed /tasks?completed_since=now /workspaces/5/projects
/calls/5/recordings /messages.json?To=5 /invoices/5/pdf /reports/5/download /jobs/5/runs/6 /builds/5/artifacts
/users?role=editor /users/5/posts /me /feeds.json?results=2 /audit-log?phrase=action:repo.destroy /latest?base=EUR&symbols=USD
`;

const ACTING = String.raw`
/reboot /pay /delete/5 /users/delete/ada /orders/5/cancel /index.php?action=delete /rest?method=photos.delete /a?cmd=reboot
/chat.postMessage?text=hi /chat.meMessage?text=hi /chat.scheduleMessage /files.sharedPublicURL /conversations.open /wall.post
/sendMessage /SENDMESSAGE /bot1:key/banchatmember /deleteUser.do;session=1.2 /messages/send.php /v1/send-email?to=a
/users/5/reset-password /delete_file?id=5 /updateUser?id=5 /update?field1=7 /trigger/door/with/key/x /vms/101/start
/relay/0?turn=on /api.php?disable=300 /?delete=5 /%64elete/5 /a/../delete/5 /api?Command=shop.domains.create /job/5/stop
/exec?query=drop+table+users /graphql?query=mutation{deleteUser(id:5){id}} /user/5/ban /logout /posts/5/like /admin/clear-cache /cm?cmnd=Power+TOGGLE
`;

const linesOf = (table: string) => table.trim().split(/\s+/);
const acts = (address: string) => addressActs(`http://host/${address}`);

it('takes none of the calls by which services are read for an act', () => {
  expect(linesOf(READING).length).toBeGreaterThan(100);
  expect(linesOf(READING).filter(acts)).toEqual([]);
});

it('knows an act wherever an address names it', () => {
  expect(linesOf(ACTING).filter((address) => !acts(address))).toEqual([]);
  const { address = '' } = apiCallOf({ path: '/rest', params: { method: 'photos.delete' } });
  expect(acts(address)).toBe(true);
});
