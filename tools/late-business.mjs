// Finds code that looks up the open business itself instead of getting it from the code that began the action, or that
// looks it up only after a wait, when another one may be open.
import ts from 'typescript';

const isLoop = (node) => ts.isIterationStatement(node, false);
const isHandler = (node) =>
  ts.isFunctionLike(node) &&
  ts.isCallExpression(node.parent) &&
  ts.isPropertyAccessExpression(node.parent.expression) &&
  ['then', 'catch', 'finally'].includes(node.parent.expression.name.text);

/** Whether a file looks up the open business itself, instead of getting it from the code that began the action. */
export function asksForOpenBusiness(file, text) {
  if (!file.startsWith('app/src/') || /\.test\.tsx?$/.test(file)) return false;
  const mayKnow = /^app\/src\/(session\/|settings\/settings-record\.ts|renderer\/launcher\/)/;
  return /\bbusiness_selections\b|\bqv2\.openBusiness\b/.test(text) && !mayKnow.test(file);
}

const taking = /^(qv2OfOpenBusiness\(\)|qv2In\(businesses\.selected\))$/;

/** The lines that take the open business after an `await` or in a promise's handler. */
export function lateBusinessIn(file, text) {
  if (!/qv2OfOpenBusiness|qv2In/.test(text)) return [];
  const source = ts.createSourceFile(file, text, ts.ScriptTarget.Latest, true);
  const lines = [];
  visit(source);
  return lines;

  function visit(node) {
    if (ts.isCallExpression(node) && taking.test(node.getText(source)) && isLate(node))
      lines.push(source.getLineAndCharacterOfPosition(node.getStart(source)).line + 1);
    ts.forEachChild(node, visit);
  }

  function isLate(call) {
    let end = call.getStart(source);
    for (let around = call.parent; around; around = around.parent) {
      if (isLoop(around)) end = around.end; // in a loop, an `await` further down comes before the next round
      if (isHandler(around) || (ts.isFunctionLike(around) && waitsIn(around, end))) return true;
      if (ts.isFunctionLike(around)) end = around.getStart(source);
    }
    return false;
  }

  /** Whether the function itself, not one inside it, has an `await` that ends before `end`. */
  function waitsIn(own, end) {
    let found = false;
    const look = (node) => {
      if (ts.isFunctionLike(node)) return;
      found ||= ts.isAwaitExpression(node) && node.end <= end;
      ts.forEachChild(node, look);
    };
    ts.forEachChild(own, look);
    return found;
  }
}
