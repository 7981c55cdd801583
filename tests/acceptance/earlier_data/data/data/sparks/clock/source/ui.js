console.log("tick")
