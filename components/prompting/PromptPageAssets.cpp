/*
 * Holds the stylesheet and the script that the page writer places in each prompt page. The script
 * collects the form's enabled fields as URL-encoded pairs and hands them, with the context handle,
 * to the submit function of the host object. The action is "ok", "cancel" or "refresh"; a refresh
 * is sent when a field changes or a row is removed in a section that narrows others. It also sends
 * the changed field as section id and index, such as "question2 1". When the page comes back with
 * that text in data-focus, the script sets the focus there again, unless a refused answer comes
 * first.
 */
#include "prompting/PromptPageWriter.h"

// Both texts go into the page unescaped, so they must not contain the closing tag of their own
// element. Their selectors depend on the writer's markup: a class such as narrows, narrowed,
// single, refused or bound has to be renamed in both places. The script also relies on the order
// of elements, as the add button expects its template directly before it and the remove button
// deletes its parent. A const at namespace scope is local to its file unless declared extern
// before, so the header with the declarations has to stay included here.
constinit const std::u16string_view promptPageStyle = uR"css(
:root { color-scheme: light dark; --page: #f3f5f8; --card: #fff; --text: #1c2430; --faint: #5d6878; --line: #d3d9e2;
  --accent: #1f5fbf; --bad: #b3261e; }
@media (prefers-color-scheme: dark) {
  :root { --page: #16191e; --card: #20252c; --text: #e6e9ee; --faint: #9aa5b4; --line: #3a424e; --accent: #4f8ff0;
    --bad: #f2928c; }
}
* { box-sizing: border-box; }
body { margin: 0; background: var(--page); color: var(--text); font: 14px/1.45 system-ui, sans-serif; }
form { display: flex; flex-direction: column; height: 100vh; }
main { flex: 1; overflow: auto; padding: 4px max(20px, 50% - 360px) 12px; }
h1 { font-size: 19px; font-weight: 600; margin: 14px 0 12px; }
h2 { font-size: 13px; font-weight: 600; margin: 18px 0 8px; color: var(--faint); }
section { background: var(--card); border: 1px solid var(--line); border-radius: 8px; padding: 12px 16px;
  margin-bottom: 10px; overflow-wrap: anywhere; }
section.narrowed { margin-left: 24px; }
section.refused { border-color: var(--bad); box-shadow: inset 3px 0 var(--bad); }
h3 { font-size: 14px; font-weight: 600; margin: 0; white-space: pre-line; }
p { margin: 6px 0 0; }
.hint { color: var(--faint); font-size: 12.5px; }
.complaint { color: var(--bad); font-weight: 500; }
fieldset { border: 0; margin: 0; padding: 0; min-width: 0; }
fieldset:disabled { opacity: .45; }
.row { display: flex; gap: 8px; margin-top: 8px; }
.row > input, .row > select { flex: 1; min-width: 0; }
.row > .bound { flex: none; }
input, select, button { font: inherit; color: inherit; accent-color: var(--accent); }
.row > *, button { height: 32px; padding: 0 9px; border: 1px solid var(--line); border-radius: 6px;
  background: var(--card); }
:focus-visible { outline: 2px solid var(--accent); outline-offset: -1px; }
.list { max-height: 172px; overflow: auto; margin-top: 8px; padding: 4px 10px; border: 1px solid var(--line);
  border-radius: 6px; }
label { display: flex; gap: 8px; align-items: center; padding: 3px 0; }
label input { margin: 0; flex: none; }
fieldset + label { margin-top: 6px; }
button { cursor: pointer; }
button.add { border: 0; padding: 0; height: auto; margin-top: 8px; color: var(--accent); }
button.remove { width: 32px; color: var(--faint); }
footer { display: flex; justify-content: flex-end; gap: 8px; padding: 12px max(20px, 50% - 360px);
  background: var(--card); border-top: 1px solid var(--line); }
footer button { min-width: 92px; }
footer .main { background: var(--accent); border-color: var(--accent); color: #fff; font-weight: 600; }
)css";

// The engine checks everything, so the script only edits rows and collects the form.
constinit const std::u16string_view promptPageScript = uR"js(
const form = document.forms.PROMPTING_FORM;

function isSubmitted(field) {
  if (!field.name || field.type == 'hidden' || field.matches(':disabled')) return false;
  if (field.type == 'checkbox' || field.type == 'radio') return field.checked;
  return !field.name.startsWith('chosen') || field.selectedIndex > 0;
}
function getFields(parent) {
  return [...parent.querySelectorAll(':is(input:not([type=hidden]), select):not(.bound):enabled, .main')];
}
function send(action, changed) {
  const pairs = new URLSearchParams({action});
  if (changed) {
    const section = changed.closest('section');
    pairs.append('focus', section.id + ' ' + getFields(section).indexOf(changed));
  }
  for (const field of form.elements) {
    // A browser reports half a date as an empty text, which would count as an open end.
    if (isSubmitted(field)) pairs.append(field.name, field.validity.badInput ? '?' : field.value);
  }
  (window.promptingExternal || window.external).submit(form.PROMPTING_CONTEXTHANLDE.value, pairs.toString());
}
function promptOk() { send('ok'); }
function promptCancel() { send('cancel'); }

// Where one value is wanted, entering it in one way empties the other ways.
function clearOthers(section, field) {
  for (const other of section.querySelectorAll('.row > :is(input, select):not(.bound)')) {
    if (other.parentNode == field.parentNode) continue;
    if (other.tagName == 'SELECT') other.selectedIndex = 0; else other.value = '';
  }
}
form.addEventListener('submit', event => { event.preventDefault(); promptOk(); });
form.addEventListener('input', ({target}) => {
  const section = target.closest('section');
  if (target.name.startsWith('null')) section.querySelector('fieldset').disabled = target.checked;
  else if (section.matches('.single') && !target.matches('.bound')) clearOthers(section, target);
});
form.addEventListener('change', ({target}) => {
  if (target.closest('.narrows')) send('refresh', target);
});
form.addEventListener('click', ({target}) => {
  const section = target.closest('section');
  if (target.matches('.cancel')) promptCancel();
  if (target.matches('.add')) {
    const template = target.previousElementSibling;
    template.before(template.content.cloneNode(true));
    template.previousElementSibling.querySelector(':not(.bound, option)').focus();
  }
  if (target.matches('.remove')) {
    target.parentNode.remove();
    if (section.matches('.narrows')) send('refresh', section);
  }
});

// The user goes on with the first refused answer, or with the field that made the page refresh.
const [changedId, changedField] = form.dataset.focus.split(' ');
const fields = getFields(form.querySelector('.refused') || document.getElementById(changedId) || form);
(fields[changedField] || fields[0])?.focus();
)js";
